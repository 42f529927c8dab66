/*
 * Runs real clients against a started service and checks that paging through a chat shows each
 * message once and in the order of sending, even if one was created long before it was sent.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestDevice } from "../../testing/test-device.ts";
import { TestService } from "../../testing/test-service.ts";

/**
 * The file is inserted before the last 19 of 45 texts, at index 26. The newest 20 of the 46
 * messages are thus the file and `text 26` to `text 44`.
 */
const TEXTS = Array.from({ length: 45 }, (_, index) => `text ${index}`);
/** The newest page begins with the file. */
const ALL = TEXTS.toSpliced(-19, 0, "file");

let service: TestService;
let ann: TestDevice;

beforeAll(async () => {
  service = await TestService.start();
  ann = await TestDevice.logIn(await service.register("annika"), service.port);
});

afterAll(async () => {
  await ann.logOut();
  await service.stop();
});

test.each([0, 5, 20])(
  "pages hold each message once when a file was picked before the texts in front of it (%i heard)",
  async (heardCount) => {
    const session = await service.register(`ben${heardCount}`);
    const to = { to: session.userID, conversationType: "C2C" };
    const create = (text: string) => ann.client.createTextMessage({ ...to, payload: { text } });
    // The file is created first but sent 27th.
    const messages = new Map(["file", ...TEXTS].map((text) => [text, create(text)]));
    const send = async (texts: readonly string[]) => {
      for (const text of texts) await ann.client.sendMessage(messages.get(text)!);
    };

    // With 5 heard, 41 messages are sent before ben logs in and 5 after. Counting from the length
    // also works for 0, where `slice(-0)` would take everything.
    await send(ALL.slice(0, ALL.length - heardCount));
    const ben = await TestDevice.logIn(session, service.port);
    await send(ALL.slice(ALL.length - heardCount));
    const conversationID = `C2C${ann.userID}`;
    await vi.waitFor(() =>
      expect(ben.listed(conversationID)?.getLastMessageText()).toBe(ALL.at(-1)),
    );
    await ben.open(conversationID);
    await ben.scrollToTop();
    expect(ben.texts).toEqual(ALL);
    await ben.logOut();
  },
  20_000,
);
