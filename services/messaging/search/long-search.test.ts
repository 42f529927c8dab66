/*
 * Checks that a search through several chats leaves room for the requests of other clients: anna's
 * search is slowed down, and the order of the answers shows who was served first.
 */
import { expect, it, vi } from "vitest";
import { TestService } from "../../testing/test-service.ts";
import { MessageFinder } from "./message-finder.ts";

const PEERS = ["ben-", "carl", "dora"];

it("answers others while somebody looks through many chats", async () => {
  const service = await TestService.start();
  const anna = await service.enter("anna");
  const others = await Promise.all(PEERS.map((name) => service.enter(name)));
  for (const [index, To_Account] of PEERS.entries()) {
    await anna.ask("openim.sendmsg", {
      To_Account,
      MsgSeq: index,
      MsgRandom: index,
      MsgClientTime: 1_700_000_000,
      MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Hello" } }],
    } as never);
  }
  // Each look into a chat now holds the whole thread for 20 ms. Waiting with a timer would let the
  // others in by itself, and the test would prove nothing.
  vi.spyOn(MessageFinder.prototype, "find").mockImplementation(() => {
    for (const end = performance.now() + 20; performance.now() < end;);
    return [];
  });

  const answered: string[] = [];
  // Not awaited here, so that the others ask while it is still open.
  const search = anna
    .ask("message_search.query", { Count: 100, KeywordList: ["Hello"] })
    .then(() => answered.push("search"));
  await Promise.all(others.map((other) => other.ask("openim.getmsg", { Cookie: "", SyncFlag: 0 })));
  answered.push("others");
  await search;
  expect(answered).toEqual(["others", "search"]);

  vi.restoreAllMocks();
  for (const client of [anna, ...others]) client.close();
  await service.stop();
});
