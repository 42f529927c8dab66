/*
 * Joins a live group whose joining answer already brings one message, and checks that the
 * application hears it with the level given in its group information. No polled answer is
 * scripted, so the message takes the path of the history.
 */
import { expect, test, vi } from "vitest";

import { AVChatRoom, type ChatMessage, Conversation, create, EVENT, Group } from "../../index.ts";
import { ScriptedServer } from "../../testing/index.ts";

test("a message of a live group tells the level of its sender", async () => {
  const server = await ScriptedServer.start();
  const GroupInfo = { GroupId: "show", GroupType: "AVChatRoom", From_AccountLevel: 7 };
  const message = {
    Event: 3,
    ToGroupId: "show",
    From_Account: "bob",
    TinyId: "13",
    MsgSeq: 1,
    MsgRandom: 1,
    MsgClientTime: 1,
    MsgTimeStamp: 1,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Hello" } }],
    GroupInfo,
  };
  server.answer("group_open_http_svc.apply_join_group", {
    Type: "AVChatRoom",
    JoinedStatus: "JoinedSuccess",
    HugeGroupFlag: 1,
    LongPollingKey: "poll",
    StartSeq: 2,
    RspMsgList: [message],
  });
  const client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use([Conversation, Group, AVChatRoom]);
  const heard: ChatMessage[] = [];
  // Registered before the joining, because the message is emitted while the group is being
  // followed.
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => heard.push(...data));
  await client.login({ userID: "ann", userSig: "signature" });
  await client.joinGroup({ groupID: "show" });
  // An array is matched with its length, so a second message heard by then would not match.
  await vi.waitFor(() => expect(heard).toMatchObject([{ level: 7 }]));
  await client.destroy();
  await server.close();
});
