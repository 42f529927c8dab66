/*
 * Runs the client against a scripted server and lets a log-out overtake a joining: the joining
 * must fail with a code, and the user who logs in next must neither find the group in the list nor
 * cause any polling for it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { ChatCore } from "../../core/client-hub.ts";
import { AVChatRoom, type ChatInstance, create, Group } from "../../index.ts";
import { ScriptedServer } from "../../testing/index.ts";

let server: ScriptedServer;
let client: ChatInstance;

beforeEach(async () => {
  server = await ScriptedServer.start();
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use([Group, AVChatRoom]);
  await client.login({ userID: "ann", userSig: "signature" });
});

afterEach(async () => {
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

test("a joining that a log-out has crossed leaves nothing to the next user", async () => {
  server.answer("group_open_http_svc.apply_join_group", {
    Type: "AVChatRoom",
    JoinedStatus: "JoinedSuccess",
    HugeGroupFlag: 1,
    LongPollingKey: "key",
    StartSeq: 1,
  });
  server.answer("group_open_http_svc.get_group_self_member_info", undefined as never);
  // Caught at once, so that the failure becomes a value to compare later and not an unhandled
  // rejection while the log-out runs.
  const joining = client.joinGroup({ groupID: "show" }).catch((error: unknown) => error);
  // The log-out has to fall between the service's acceptance and the end of the joining. Waiting
  // for this later request puts it there.
  await server.received("group_open_http_svc.get_group_self_member_info");
  await client.logout();
  await client.login({ userID: "eve", userSig: "signature" });
  expect(await joining).toMatchObject({ code: 3005 });
  expect((await client.getGroupList()).data.groupList).toEqual([]);
  expect(server.requestsOf("group_open_long_polling_http_svc.get_msg")).toEqual([]);
});
