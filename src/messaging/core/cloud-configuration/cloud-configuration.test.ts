/*
 * Runs a whole client against a scripted server to test cloud settings, command limits, the
 * overload pause and business commands together. Each test scripts the server's answers or pushes,
 * logs in, and then looks at what the client returns, emits or sends. Clocks and timeouts are
 * faked, so that expiry times and limit windows pass without waiting. Since pushes arrive on their
 * own, a round trip to the server has to come between a push and the check of its effect.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { create, EVENT, type ChatInstance } from "../../index.ts";
import { ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../client-hub.ts";

const FETCH = "im_sdk_config_mgr.fetch_config";

let server: ScriptedServer;
let client: ChatInstance;

beforeEach(async () => {
  // Only these are replaced; other means of scheduling, such as `setImmediate`, stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
  server = await ScriptedServer.start();
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
});

afterEach(async () => {
  // Real timers come back first, so that timeouts set while client and server shut down can run
  // out.
  vi.useRealTimers();
  await client.destroy();
  await server.close();
});

function configOf(settings: unknown, version: number, seconds: unknown = 3600) {
  return {
    int32_error_code: 0,
    str_json_config: typeof settings === "string" ? settings : JSON.stringify(settings),
    uint64_version: version,
    uint32_expired_time: seconds,
  };
}

async function logIn(): Promise<void> {
  await client.login({ userID: "ann", userSig: "signature" });
  await roundTrip();
}

/** Everything that the service sent before has been handled after this. */
async function roundTrip(): Promise<void> {
  await client.setSelfStatus({ customStatus: "" });
}

async function readSetting(key?: string): Promise<unknown> {
  const { data } = (await client.callExperimentalAPI("getServerConfig", key)) as { data: unknown };
  return data;
}

function send(command: string): Promise<unknown> {
  return client.callExperimentalAPI("sendRoomCustomData", { serviceCommand: command });
}

test("settings come after the login, from pushes and when they have expired", async () => {
  const hear = vi.fn();
  client.on(EVENT.SERVER_CONFIG_UPDATED, hear);
  server.answer(FETCH, configOf({ polling_interval: "300", upload_size_limit: { image: 20 } }, 5));
  await logIn();
  expect(await readSetting("upload_size_limit")).toBe('{"image":20}');
  // A setting that does not exist and a call without a key both give an empty text.
  expect([await readSetting("other"), await readSetting()]).toEqual(["", ""]);

  // Of the three pushes only this one is applied. "soon" is no number, so the expiry falls back to
  // 3,600 seconds; the second push cannot be parsed, and the third repeats version 6.
  server.push("im_sdk_config_mgr.push_configv2", configOf({ polling_interval: "500" }, 6, "soon"));
  server.push("im_sdk_config_mgr.push_configv2", configOf("no settings", 7));
  server.push("im_sdk_config_mgr.push_configv2", configOf({ polling_interval: "1" }, 6));
  await roundTrip();
  expect(await readSetting("polling_interval")).toBe("500");
  expect(await readSetting("upload_size_limit")).toBe('{"image":20}');
  // Once for version 5 from the fetch and once for version 6 from the push.
  expect(hear).toHaveBeenCalledTimes(2);
  expect(hear).toHaveBeenLastCalledWith({
    name: EVENT.SERVER_CONFIG_UPDATED,
    data: { config: { polling_interval: "500" } },
  });

  // Setting the time moves the clock without running timers; the second that follows lets the
  // periodic task find the settings expired.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(1_000);
  // The request names version 6, not 7, because the unreadable push left the version alone.
  expect((await server.received(FETCH, 2)).body.uint64_version).toBe(6);
  await client.logout();
  expect(await readSetting("polling_interval")).toBe("");
});

test("a configuration that cannot be fetched is asked for again after a second", async () => {
  server.answer(FETCH, { int32_error_code: 5 });
  await logIn();
  // A failed fetch leaves the expiry time at 0, so a single tick of the task is enough.
  vi.advanceTimersByTime(1_000);
  await server.received(FETCH, 2);
});

test("commands that come too often are refused here, by limits that the service may set", async () => {
  const limits = [
    { cmd: "enter", interval: 10, count: 2 },
    { cmd: "leave", interval: "?" },
  ];
  server.answer(FETCH, configOf({ cmd_frequency_limit: JSON.stringify(limits) }, 1));
  await logIn();
  await Promise.all([send("live_engine_srv.enter"), send("live_engine_srv.enter")]);
  // The third call within the window brings the count to 3, above the 2 allowed.
  await expect(send("live_engine_srv.enter")).rejects.toMatchObject({ code: 2996 });
  await send("live_engine_srv.leave");

  // The window of 10 seconds must be exceeded, not just reached, hence the one millisecond more.
  vi.setSystemTime(Date.now() + 10_001);
  await send("live_engine_srv.enter");
  // Two from the first window and one from the next: the refused call never got to the server.
  expect(server.requestsOf("live_engine_srv.enter")).toHaveLength(3);
});

test("a command that is too much for the service waits as long as it says", async () => {
  await logIn();
  server.push("OverLoadPush.notify2", { OverLoadServCmd: "enter", DelaySecs: 2 });
  // Without this the command could be sent before the client has handled the push.
  await roundTrip();
  await expect(send("live_engine_srv.enter")).rejects.toMatchObject({
    errorMessage: "service is busy, please try again later",
  });
  vi.setSystemTime(Date.now() + 2_001);
  await send("live_engine_srv.enter");
});

test("business commands reach the allowed services only, and their answers and news come through", async () => {
  await logIn();
  const hear = vi.fn();
  client.on(EVENT.ROOM_CUSTOM_DATA_RECEIVED, hear);
  server.answer("room_engine_srv.list", { ErrorCode: 100, rooms: 3 });
  // The body is given as JSON text here, and the server is expected to get the parsed object.
  const list = { serviceCommand: "room_engine_srv.list", data: '{"page":2}' };
  expect(await client.callExperimentalAPI("sendQVMRCustomData", list)).toMatchObject({
    code: 0,
    data: { ErrorCode: 100, rooms: 3 },
  });
  expect(server.requestsOf("room_engine_srv.list")[0].body).toEqual({ page: 2 });

  // The name begins like that of an allowed service, but names are compared as a whole.
  await expect(send("room_engine_srv_too.list")).rejects.toMatchObject({ code: 2995 });
  // Emitted directly, in place of a configuration from the server, to add the service to the
  // allowed ones.
  ChatCore.notificationCenter.emitInnerEvent("cloud_config_update", {
    rtc_cmd: '["room_engine_srv_too.*"]',
  });
  await send("room_engine_srv_too.list");

  // The application is given only the content of the pushed item, without the fields around it.
  server.pushItem({ Event: 100, MsgContent: "seat taken" });
  await roundTrip();
  expect(hear).toHaveBeenCalledWith({
    name: EVENT.ROOM_CUSTOM_DATA_RECEIVED,
    data: "seat taken",
  });
});
