/*
 * Fills the disk around one phase of each test and checks how the service goes on once there is
 * room again. One test follows a refused log-in, the other the visitor count of a live group. Both
 * are skipped where the disk can't be filled.
 */
import { ErrorCode } from "#messaging/protocol";
import { expect, it, vi } from "vitest";
import { canFillDisk, withFullDisk } from "./testing/full-disk.ts";
import { TestClient } from "./testing/test-client.ts";
import { TestService } from "./testing/test-service.ts";

// Each test starts a service, and a busy machine takes its time for that.
vi.setConfig({ testTimeout: 30_000 });

it.runIf(canFillDisk)(
  "tells nobody what is for somebody whose log-in a full disk has refused",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const service = await TestService.start();
    const [ben, carl] = [await service.register("benjamin"), await service.register("carl")];
    await service.register("anna");
    const logIn = async ({ userID, userSig }: Record<string, string>) => {
      const client = await TestClient.connect(service.port);
      const answer = await client.logIn({ userID, userSig });
      return { client, code: answer.ErrorCode };
    };

    // Only this log-in meets the full disk. Its connection stays open to the end, so it is still
    // there when Ben is befriended.
    const refused = await withFullDisk(() => logIn(ben));
    expect(refused.code).toBe(ErrorCode.SERVICE_FAULT);

    const { client: next } = await logIn(carl);
    const befriended = await service.post("/test/befriend", { userIDs: ["anna", "benjamin"] });
    expect(befriended.ok).toBe(true);
    // Takes up Carl's client ID on a new connection, to see whether anything was kept for it.
    const back = await TestClient.connect(service.port, next.clientId);
    await back.logIn(next);
    // Its answer comes behind all that was kept.
    await back.ask("openim.getmsg", { Cookie: "1", SyncFlag: 0 });
    expect(back.items).toEqual([]);

    for (const client of [refused.client, next, back]) client.close();
    await service.stop();
  },
);

it.runIf(canFillDisk)("lets people go from live groups and come back", async () => {
  // Must come before the service starts, so that its intervals run on the fake clock. `setTimeout`
  // stays real.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"], shouldAdvanceTime: true });
  const service = await TestService.start();
  const [anna, ben] = [await service.enter("anna"), await service.enter("benjamin")];
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = await anna.ask("group_open_http_svc.create_group", group);
  const join = (client: TestClient) =>
    client.ask("group_open_http_svc.apply_join_group", { GroupId });
  const listen = (client: TestClient, { LongPollingKey = "", StartSeq = 0 }) =>
    client.ask("group_open_long_polling_http_svc.get_msg", { Key: LongPollingKey, StartSeq });
  const countVisitors = async () => {
    const answer = await anna.ask("group_open_http_svc.get_online_member_num", { GroupId });
    return answer.OnlineMemberNum;
  };

  await join(anna);
  const place = await join(ben);
  // Joining again gives Anna what she polls with and doesn't count her twice. The poll is left
  // waiting, since its answer is Ben's departure.
  const news = listen(anna, await join(anna));
  expect(await countVisitors()).toBe(2);
  await withFullDisk(async () => {
    // Ben has joined but never polled, so he is dropped in this time, while Anna stays.
    vi.advanceTimersByTime(165_000);
    expect((await news).RspMsgList).toMatchObject([{ MsgBody: { List_Account: ["benjamin"] } }]);
  });
  expect(await countVisitors()).toBe(1);
  // Polling with the key from his earlier join counts Ben again, without a new join.
  void listen(ben, place);
  expect(await countVisitors()).toBe(2);
  for (const client of [anna, ben]) client.close();
  await service.stop();
  vi.useRealTimers();
});
