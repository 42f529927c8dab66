/*
 * Fills a mailbox with large messages and then walks through it page by page, once as a chat's
 * history and once as offline messages. Each case supplies an `ask` that hides its own way of
 * continuing, so one loop and one set of expectations serve both.
 */
import { beforeAll, expect, it } from "vitest";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

const SENDERS = Array.from({ length: 10 }, (_, number) => `sender-${number}`);
/**
 * Each message carries 120,000 characters of attached data. Under the 524,288 of `readPage`, four
 * fit on a page and a fifth doesn't.
 */
const LONG = { CloudCustomData: "x".repeat(60_000), InnerSdkCustomData: "x".repeat(60_000) };

let messaging: TestMessaging;
beforeAll(() => {
  messaging = createTestMessaging("anna", ...SENDERS);
  for (const sender of SENDERS) messaging.say(sender, "anna", "Hello", LONG);
  // With its first "Hello", sender-0 has 21 messages and the other nine have one each, 30 in all.
  for (let count = 0; count < 20; count++) messaging.say("sender-0", "anna", String(count), LONG);
});

interface Page {
  readonly records: readonly unknown[];
  /** Undefined after the last page. */
  readonly next?: object;
}

it.each([
  [
    "history",
    30 - 9,
    (position: object): Page => {
      const { answer } = messaging.ask("anna", "openim.getroammsg", {
        Peer_Account: "sender-0",
        MaxCnt: 100,
        LastMsgTime: 0,
        MsgKey: "",
        ...position,
      });
      const { MsgList: records, MsgKey, LastMsgTime, Complete } = answer;
      return { records, next: Complete ? undefined : { MsgKey, LastMsgTime } };
    },
  ],
  [
    "offline messages",
    30,
    (position: object): Page => {
      const request = { Cookie: "", SyncFlag: 0 as const, ...position };
      const { answer } = messaging.ask("anna", "openim.getmsg", request);
      const { MsgList: records = [], Cookie, SyncFlag } = answer;
      // A SyncFlag of 2 marks the last page; before that, the cookie and the flag go back as they
      // came.
      return { records, next: SyncFlag === 2 ? undefined : { Cookie, SyncFlag } };
    },
  ],
])("%s come in pages that a socket can bear, without a gap", (_case, count, ask) => {
  const pages: Page[] = [ask({})];
  while (pages.at(-1)!.next) pages.push(ask(pages.at(-1)!.next!));

  expect(pages.length).toBeGreaterThan(2);
  for (const { records } of pages) {
    // About 629,000 characters, which leaves room above the page limit for fields that it doesn't
    // count.
    expect(JSON.stringify(records).length).toBeLessThan(0.6 * 1024 * 1024);
  }
  const all = pages.flatMap(({ records }) => records.map((record) => JSON.stringify(record)));
  // The set shows that nothing came twice, the length that nothing is missing.
  expect(new Set(all).size).toBe(count);
  expect(all).toHaveLength(count);
});
