import { expect, it, vi } from "vitest";
import { TestClient } from "../../testing/test-client.ts";
import { TestService } from "../../testing/test-service.ts";
import { MessageFinder } from "./message-finder.ts";

const PEERS = ["ben-", "carl", "dora"];

it("answers others while somebody looks through many chats", async () => {
  const service = await TestService.start();
  const enter = async (name: string) => {
    const { userID, userSig } = await service.register(name);
    const client = await TestClient.connect(service.port);
    await client.logIn({ userID, userSig });
    return client;
  };
  const anna = await enter("anna");
  const others = await Promise.all(PEERS.map(enter));
  for (const [index, To_Account] of PEERS.entries()) {
    await anna.ask("openim.sendmsg", {
      To_Account,
      MsgSeq: index,
      MsgRandom: index,
      MsgClientTime: 1_700_000_000,
      MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Hello" } }],
    } as never);
  }
  vi.spyOn(MessageFinder.prototype, "find").mockImplementation(() => {
    for (const end = performance.now() + 20; performance.now() < end;);
    return [];
  });

  const answered: string[] = [];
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
