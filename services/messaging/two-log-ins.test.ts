/*
 * Checks over connections to a running service that two log-ins of one user learn of each other's
 * actions, at once or after being away. Anna is logged in twice, as phone and desktop, and Ben
 * once. The tests share these clients and the stored chats, so the second one counts on the
 * messages of the first.
 */
import type { PushItem } from "#messaging/protocol";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { TestClient } from "../testing/test-client.ts";
import { TestService } from "../testing/test-service.ts";

let service: TestService;
let phone: TestClient;
let desktop: TestClient;
let ben: TestClient;

beforeAll(async () => {
  service = await TestService.start();
  const [annasSession, bensSession] = [
    await service.register("anna"),
    await service.register("bens"),
  ];
  [phone, desktop, ben] = await Promise.all(
    [annasSession, annasSession, bensSession].map(async ({ userID, userSig }) => {
      const client = await TestClient.connect(service.port);
      await client.logIn({ userID, userSig });
      return client;
    }),
  );
});
afterAll(async () => {
  for (const client of [phone, desktop, ben]) client.close();
  await service.stop();
});

/**
 * Both numbers of a message come from this counter: the first has 1 and 1, the second 2 and 2. The
 * client time is the same for all, so it can't tell them apart.
 */
let count = 0;
function write(client: TestClient, to: string, text: string) {
  return client.ask("openim.sendmsg", {
    To_Account: to,
    MsgSeq: ++count,
    MsgRandom: count,
    MsgClientTime: 1_700_000_000,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: text } }],
  } as never);
}

/** Everything that one log-in does and the others have to hear of, in this order. */
async function actOnPhone(): Promise<void> {
  // The time in the answer is later used to mark the chat as read up to here, with what Ben wrote
  // before.
  const { MsgTime } = await write(phone, "bens", "from the phone");
  const name = { Type: 1, To_Account: "bens" } as const;
  const items = [{ To_Account: "bens", LastedMsgTime: MsgTime }];
  await phone.ask("openim.msgreaded", { C2CMsgReaded: { C2CMsgReadedItem: items } });
  await phone.ask("recentcontact.top", {
    From_Account: "anna",
    OperationType: 1,
    RecentContactItem: [name],
  });
  await phone.ask("recentcontact.batch_delete", { From_Account: "anna", ContactItem: [name] });
}

/**
 * Names each item by the first of these words found in its JSON. One with none of them stays as it
 * is, so that a failed comparison shows what came.
 */
function kindsOf(items: readonly PushItem[]): string[] {
  return items.map((item) => {
    const text = JSON.stringify(item);
    const kinds = ["C2cMsgArray", "ReadC2cMsgNotify", "TopItem", "DeleteItem"];
    return kinds.find((kind) => text.includes(kind)) ?? text;
  });
}

it("shows on one log-in what the other sends, reads, pins and deletes", async () => {
  await write(ben, "anna", "Hello");
  await vi.waitFor(() => expect([phone.items.length, desktop.items.length]).toEqual([1, 1]));

  await actOnPhone();
  // The first of the five is Ben's message, which was there before the phone did anything.
  expect(kindsOf(await desktop.pushed(5)).slice(1)).toEqual([
    "C2cMsgArray",
    "ReadC2cMsgNotify",
    "TopItem",
    "DeleteItem",
  ]);
  // Still just Ben's message: the log-in that acts isn't told of its own actions.
  expect(phone.items).toHaveLength(1);
});

it("tells a log-in that was away what nothing else would tell it, right after it is back", async () => {
  desktop.close();
  await write(ben, "anna", "Hello again");
  await actOnPhone();

  const back = await TestClient.connect(service.port, desktop.clientId);
  await back.logIn(desktop);
  expect(kindsOf(await back.pushed(3))).toEqual(["ReadC2cMsgNotify", "TopItem", "DeleteItem"]);

  const missed = await back.ask("openim.getmsg", { Cookie: "1", SyncFlag: 0 });
  // Two messages from Ben and two from the phone, counting those of the test before. They come by
  // this request and not as pushes.
  expect(missed.MsgList).toHaveLength(4);
  expect(missed.C2CPairUnreadCount).toEqual([{ From_Account: "bens", UnreadCount: 0 }]);
  desktop = back;
});
