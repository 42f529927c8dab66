// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPConversationService } from "../index.ts";
import { FakeChatClient } from "../testing/index.ts";
import { forgetOldTexts } from "./texts-left-behind.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

afterEach(() => vi.useRealTimers());

async function logIn(userID: string): Promise<void> {
  const engine = QEPChatEngine.getInstance();
  // The engine is one for the page, so the user before has to be dropped before the next can log
  // in.
  engine.forgetUser();
  const { client: chat } = new FakeChatClient(userID);
  await engine.login({ chat, SDKAppID: 1, userID, userSig: "signature" });
}

function findTexts(word: string): string[] {
  return Object.values(localStorage).filter((text) => String(text).includes(word)) as string[];
}

test("what a session leaves behind waits for its user, until somebody else logs in or a month has gone", async () => {
  vi.spyOn(console, "log").mockReturnValue();
  // Only the date is faked; timers go on running for the waiting below.
  vi.useFakeTimers({ toFake: ["Date"] });
  const write = async () => {
    await logIn("al_ice");
    const draftText = "half a secret";
    const conversationID = "C2Cbob";
    await QEPConversationService.getInstance().setConversationDraft({ conversationID, draftText });
    void QEPChatEngine.getInstance().QEPChat.sendTextMessage({
      to: "bob",
      conversationType: "C2C",
      payload: { text: "a whole secret" },
    });
    // Sending is not awaited, so the test waits until both texts, the draft and the unsent
    // message, are in the storage.
    await vi.waitFor(() => expect(findTexts("secret")).toHaveLength(2));
    QEPChatEngine.getInstance().forgetUser();
  };

  await write();
  await logIn("al_ice");
  expect(findTexts("half")).toHaveLength(1);
  // This name is the end of the earlier one, after its underscore. An owner cut out of the key
  // wrongly, or compared only by its ending, would keep the texts.
  await logIn("ice");
  expect(findTexts("secret")).toEqual([]);
  expect(QEPChatEngine.getInstance().QEPChat.wouldLoseMessages()).toBe(false);

  await write();
  // Counted from the login in write: 29 days are within the limit of 30, and the further 2 make
  // 31. The check between them does not renew the stored time.
  vi.setSystemTime(Date.now() + 29 * DAY_MS);
  forgetOldTexts();
  expect(findTexts("half")).toHaveLength(1);
  vi.setSystemTime(Date.now() + 2 * DAY_MS);
  forgetOldTexts();
  expect(findTexts("secret")).toEqual([]);
});
