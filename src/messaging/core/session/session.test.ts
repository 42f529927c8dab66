/*
 * Runs the client against a scripted server and checks how a session begins, survives a lost
 * connection and ends. Before each test a new server and client are made, and the ready, not-ready
 * and kicked-out events are collected as text in the order they come. A test scripts answers,
 * drives the client, and compares its results and events with the requests that the server
 * received. Timers and clocks are faked, so a test moves time itself, and the cleanup restores the
 * real ones before it destroys the client.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { create, EVENT, type ChatInstance } from "../../index.ts";
import { ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../client-hub.ts";

const ANN = { userID: "ann", userSig: "signature of ann" };
const BOB = { userID: "bob", userSig: "signature of bob" };
const LOGIN = "im_open_status.wslogin";
const LOGOUT = "im_open_status.wslogout";
const LOGIN_ANSWER = { TinyId: "1441", A2Key: "key", InstId: 7, TimeStamp: 1_700_000_000 };

let server: ScriptedServer;
let client: ChatInstance;
let news: string[];

beforeEach(async () => {
  // setImmediate is not in the list and stays real, so a test can still wait for a true turn of
  // the event loop.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
  server = await ScriptedServer.start();
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  news = [];
  const hear = ({ name, data }: { name: string; data?: { type: string } }) =>
    news.push(data ? `${name} ${data.type}` : name);
  for (const name of [EVENT.SDK_READY, EVENT.SDK_NOT_READY, EVENT.KICKED_OUT]) {
    client.on(name, hear);
  }
});

afterEach(async () => {
  vi.useRealTimers();
  // Replaces the refusal that a test may have scripted for logouts.
  server.answer(LOGOUT, {});
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

function requestWhoIs(userID: string): Promise<unknown> {
  return client.getUserProfile({ userIDList: [userID] });
}

test("logs in, tells that it is ready after that, and stays present", async () => {
  server.answer(LOGIN, { ...LOGIN_ANSWER, HelloInterval: "sixty" });
  await client.callExperimentalAPI("setCustomLoginInfo", "from the car");
  const { data } = await client.login(ANN);
  expect(data).toMatchObject({ tinyID: "1441", instanceID: 7, errorCode: 0 });
  expect(data).not.toHaveProperty("successLog");
  // The list is still empty because the ready event waits for a timer of 1 ms, which lets the
  // caller of login go first.
  expect([client.isReady(), client.getLoginUser(), news]).toEqual([true, "ann", []]);
  // The answer's time is in seconds: 1,700,000,000 * 1000 gives the milliseconds expected here,
  // with a second of tolerance.
  expect(Math.abs(client.getServerTime() - 1_700_000_000_000)).toBeLessThan(1000);
  expect(server.requestsOf(LOGIN)).toMatchObject([
    {
      head: { identifier: "ann", usersig: "signature of ann" },
      body: { State: "Online", is_web_uniapp: 0, InstType: 0, CustomInfo: "from the car" },
    },
  ]);

  await vi.waitFor(() => expect(news).toEqual(["sdkStateReady"]));
  // With ann logged in, bob's login is answered by the client itself, so the server still counts
  // one request.
  expect(await client.login(BOB)).toMatchObject({ data: { repeatLogin: true } });
  expect(server.requestsOf(LOGIN)).toHaveLength(1);

  // The scripted interval is no number, so the default of 120 s holds: nothing is sent after 119
  // s, and the last second brings the request.
  vi.advanceTimersByTime(119_000);
  expect(server.requestsOf("im_open_status.wshello")).toHaveLength(0);
  vi.advanceTimersByTime(1_000);
  await server.received("im_open_status.wshello");
});

// The first code is the service's own. The other two arise in the client, which checks the answer
// for a TinyId first and then for an A2Key.
test.each([
  [{ ErrorCode: 70013, ErrorInfo: "not yours" }, 70013],
  [{ ...LOGIN_ANSWER, TinyId: "" }, 2022],
  [{ ...LOGIN_ANSWER, A2Key: undefined }, 2023],
])(
  "a login answered with %o fails with code %i, and the next may start at once",
  async (answer, code) => {
    server.answer(LOGIN, answer);
    await expect(client.login(ANN)).rejects.toMatchObject({ code, name: "ChatError" });
    expect([client.isReady(), client.getLoginUser(), news]).toEqual([false, "", []]);

    // The failed login has cleared its start time, so this one is not refused as a repetition
    // within the window.
    server.answer(LOGIN, LOGIN_ANSWER);
    await client.login(ANN);
    expect(client.isReady()).toBe(true);
  },
);

test("a login that has been given up cannot change the one after it", async () => {
  let answerAnn: (answer: object) => void = () => {};
  // Ann's answer is held back until the test releases it, while bob's comes at once.
  server.answer(LOGIN, ({ head }) =>
    head.identifier === "ann"
      ? new Promise((resolve) => (answerAnn = resolve as typeof answerAnn))
      : LOGIN_ANSWER,
  );
  const first = client.login(ANN);
  // The expectation is attached now, so that the later rejection does not count as unhandled.
  const refused = expect(first).rejects.toMatchObject({ code: 2025 });
  await expect(client.login(BOB)).rejects.toMatchObject({ code: 2025 });

  await server.received(LOGIN);
  // One millisecond past the 15,000 ms in which a second login is refused, so bob's may now
  // replace ann's.
  vi.setSystemTime(Date.now() + 15_001);
  await client.login(BOB);
  // The late answer belongs to a login that is no longer the latest: it is rejected, and the store
  // keeps bob's key.
  answerAnn({ ...LOGIN_ANSWER, TinyId: "1442", A2Key: "key of ann" });
  await refused;
  expect(ChatCore.store.get("login")).toMatchObject({ userId: "bob", a2Key: "key" });
});

test("a logout ends everything of the user, and a login waits for its end", async () => {
  await client.login(ANN);
  server.answer("profile.portrait_get_all", undefined);
  // This request is still pending when the logout completes, which rejects it with 3005.
  const waiting = expect(requestWhoIs("zoe")).rejects.toMatchObject({ code: 3005 });

  server.answer(LOGOUT, { ErrorCode: 70001, ErrorInfo: "no such session" });
  // Both calls get the same promise, so both fail with 70001 although the server sees one request.
  const logouts = [client.logout(), client.logout()];
  // Waits for the logout to settle in either way, so its refusal does not stop the new login.
  const next = client.login(BOB);
  for (const logout of logouts) await expect(logout).rejects.toMatchObject({ code: 70001 });
  await waiting;
  await next;
  expect(client.getLoginUser()).toBe("bob");
  expect(server.requestsOf(LOGOUT)).toHaveLength(1);
  await vi.waitFor(() => expect(news).toEqual(["sdkStateNotReady", "sdkStateReady"]));
});

test("a logout that must not even be sent ends the session all the same, and only this one", async () => {
  let isBusy = true;
  ChatCore.channel.registerBeforeSendInterceptor((command) => {
    // Thrown before the request leaves the client, so the server never counts the first logout.
    if (isBusy && command === "wslogout") throw new Error("busy");
  });
  await client.login(ANN);
  await expect(client.logout()).rejects.toThrow("busy");
  expect(client.getLoginUser()).toBe("");

  isBusy = false;
  await client.login(BOB);
  await client.logout();
  // Had the failed logout stayed marked as pending, the second would have returned its old promise
  // and sent nothing.
  expect(server.requestsOf(LOGOUT)).toHaveLength(1);
  expect(client.getLoginUser()).toBe("");
});

test("logs in again on a new connection, until the service agrees", async () => {
  server.answer(LOGIN, LOGIN_ANSWER);
  await client.login(ANN);
  // A refused repetition of the login makes the client connect anew later, which is why a third
  // login is expected below.
  server.answer(LOGIN, { ErrorCode: 60000, ErrorInfo: "busy" });
  server.dropConnections();
  await vi.waitFor(() => expect(server.requestsOf(LOGIN)).toHaveLength(2));
  // Its answer comes after that of the refused login.
  await requestWhoIs("zoe");

  server.answer(LOGIN, { ...LOGIN_ANSWER, A2Key: "another key", InstId: 8 });
  vi.advanceTimersByTime(5_000);
  await vi.waitFor(() => expect(server.requestsOf(LOGIN)).toHaveLength(3));
  // Logging in again takes over the instance ID but not the key: 7 becomes 8, while "another key"
  // is ignored.
  await vi.waitFor(() =>
    expect(ChatCore.store.get("login")).toMatchObject({ a2Key: "key", statusInstanceId: 8 }),
  );
  expect(server.requestsOf(LOGIN).map(({ connection, head }) => [connection, head.a2])).toEqual([
    [0, undefined],
    [1, "key"],
    [2, "key"],
  ]);
  // The session went on throughout, so the application hears of no second ready event.
  expect(news).toEqual(["sdkStateReady"]);
});

// The last column counts the logout requests: 70001 means that the service has ended the session
// already, so none is sent.
test.each([
  [3003, "multipleAccount", 1],
  [3002, "multipleDevice", 1],
  [3006, "REST_API_Kick", 1],
  [20002, "REST_API_Kick", 1],
  [70001, "userSigExpired", 0],
])("requests refused with %i end the session once: %s", async (ErrorCode, type, logoutCount) => {
  await client.login(ANN);
  await vi.waitFor(() => expect(news).toEqual(["sdkStateReady"]));
  server.answer("profile.portrait_get_all", { ErrorCode });
  // The logout is refused with the same code, which must not start another kick-out.
  server.answer(LOGOUT, { ErrorCode });

  await Promise.allSettled(["zoe", "max", "eve"].map(requestWhoIs));
  await vi.waitFor(() => expect(news).toHaveLength(3));
  // Gives a surplus event the chance to arrive before the list is compared.
  await new Promise(setImmediate);
  expect(news.slice(1)).toEqual(["sdkStateNotReady", `kickedOut ${type}`]);
  expect(server.requestsOf(LOGOUT).map(({ body }) => body.wslogout_type)).toEqual(
    Array(logoutCount).fill(1),
  );
  expect(client.getLoginUser()).toBe("");
});

test("a first login that is refused for an expired signature is told as a kick-out", async () => {
  server.answer(LOGIN, { ErrorCode: 70001 });
  await expect(client.login(ANN)).rejects.toMatchObject({ code: 70001 });
  // The signature is stored before the request is sent, so the refusal matches the present session
  // even though nobody was logged in yet.
  expect(news).toEqual(["sdkStateNotReady", "kickedOut userSigExpired"]);
});

test.each([
  [1, "multipleAccount", 1],
  [2, "multipleDevice", 1],
  [3, "REST_API_Kick", 0],
])(
  "a notice of kind %i ends the session that it names: %s",
  async (KickType, type, logoutCount) => {
    const kick = (Instid: number) =>
      server.push("im_open_status.stat_forceoffline", {
        EventArray: [{}, { C2cNotifyMsgArray: [{ KickoutMsgNotify: { KickType, Instid } }] }],
      });
    server.answer(LOGIN, LOGIN_ANSWER);
    await client.login(ANN);
    // The session's instance is 7, so the notice for 6 has no effect, and the second one for 7
    // finds the session ending or gone.
    kick(6);
    kick(7);
    kick(7);
    await vi.waitFor(() => expect(news).toContain(`kickedOut ${type}`));
    expect(news.filter((name) => name.startsWith("kickedOut"))).toHaveLength(1);
    expect(server.requestsOf(LOGOUT)).toHaveLength(logoutCount);
  },
);
