/*
 * Runs real `Room` objects with fake media parts against one scripted service that all tests
 * share, and checks how they join, leave, come back after a lost connection, use proxies, end and
 * relay. `service.begin` starts a script with the given answers and an empty list of commands;
 * tests call it again midway, so that what they find in the list afterwards is new. Pushes and
 * reconnections arrive in their own time, which is why many expectations poll.
 */
import { Emitter } from "#common";
import { afterAll, beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import type { Scene } from "../base/scene.ts";
import { CloseCode, SignalCommandCode } from "../protocol/index.ts";
import type { JoinParameters } from "./joining.ts";
import { Room } from "./room.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";
import { createFakeParts, listPublishers } from "./testing/fake-parts.ts";
import { ScriptedMediaService } from "./testing/scripted-media-service.ts";
import type {
  SharedConnectionEvents,
  SinglePeerConnection,
} from "./transport/shared-connection.ts";

// The page comes from this machine, so that nothing is encrypted.
vi.hoisted(() => Object.assign(globalThis, { location: new URL("http://localhost/") }));

loggerManager.setLogLevel(5);
const service = await ScriptedMediaService.start();
const anna = { userId: "anna", srcTinyId: "100000000000002", flag: 8 };
/**
 * A non-zero code counts as a refusal by the service. It comes back as `extraCode` of the error
 * that `join` throws.
 */
const refusedJoin = { join: { code: 70100, message: "The signature is not yours" } };

beforeEach(() => service.begin());
afterAll(() => service.stop());

function createRoom(): Room {
  return new Room({ useStringRoomId: true }, createFakeParts());
}

function join(
  room: Room,
  { scene = "rtc", ...params }: Partial<JoinParameters> & { scene?: Scene } = {},
) {
  // The number 0 plays no part, because these rooms go by string ids: "garden" becomes the room
  // id. `params` are spread last, so a test can replace any of these values.
  const ben = { sdkAppId: 1, userId: "ben", userSig: "secret", role: 20, roomId: 0 };
  return room.join({ ...ben, strRoomId: "garden", ...params }, scene, 30);
}

it("shows a late joiner at once who publishes, and says goodbye", async () => {
  const publishers = { publishers: [anna], bakRelayIps: [] };
  service.answer("join", { tinyId: "100000000000001", data: publishers });
  const room = createRoom();
  await join(room);
  expect(room).toMatchObject({ isJoined: true, roomId: "garden", tinyId: "100000000000001" });
  expect(listPublishers(room)).toEqual(["anna"]);

  // An empty list takes the last publisher away. The push travels over a real line, so its effect
  // has to be polled for.
  service.push(SignalCommandCode.UPDATE_REMOTE_MUTE_STAT, { userList: [] });
  await expect.poll(() => listPublishers(room)).toEqual([]);

  service.answer("leave", { data: { others: 2 } });
  // The 2 is the `others` of the scripted answer, handed through by `leave`.
  await expect(room.leave()).resolves.toBe(2);
  expect(service.commands.at(-1)).toBe("leave");
  expect(room.isLeft).toBe(true);
});

it("tells why it was refused, after a second try, and can join later", async () => {
  service.begin(refusedJoin);
  const room = createRoom();
  await expect(join(room)).rejects.toMatchObject({ extraCode: 70100 });
  expect(service.commands.filter((command) => command === "join")).toHaveLength(2);
  // A failed join ends in the initial state again, from which `join` is allowed; the second half
  // of the test relies on that.
  expect(room.state).toBe("[*]");

  service.begin();
  await join(room);
  await room.leave();
});

it("says no goodbye to those who may see it already while it waits for an answer in vain", async () => {
  // A command scripted as `undefined` gets no answer, so the join runs into its timeout.
  service.begin({ join: undefined });
  service.config = { singlePC: false, enterRoomTimeout: 1 };
  await expect(join(createRoom())).rejects.toThrow();
  await expect
    .poll(() => service.closeCodes.slice(-2))
    .toEqual([CloseCode.SILENT, CloseCode.SILENT]);
  // Takes the short timeout out again for the tests that follow.
  service.config = { singlePC: false };
});

it("asks for its place anew at once when the network changes before there is an answer", async () => {
  const page = new EventTarget();
  // Lets the test fire "online" itself. It has to be in place before the room adds its listeners,
  // and `bind` is needed because the method works only on its own event target.
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  service.begin({ join: undefined });
  const room = createRoom();
  const joined = join(room);
  await expect.poll(() => service.commands).toContain("join");
  // Empties the list and lets joins be answered, so the "join" found below is a second one.
  service.begin();
  page.dispatchEvent(new Event("online"));
  await expect.poll(() => service.commands).toContain("join");
  await joined;
  await room.leave();
  vi.unstubAllGlobals();
});

it("enters without a proxy after one that leads nowhere, but keeps one that leads to a refusal", async () => {
  const room = createRoom();
  room.setProxyServer({ websocketProxy: "ws://localhost:1" });
  // Nothing but the proxy fails here, and no code comes from the service. `Room.join` therefore
  // forgets the proxies, and the next line gets in directly.
  await expect(join(room)).rejects.toThrow();
  await join(room);
  await room.leave();

  service.begin(refusedJoin);
  // This proxy is the service itself, so the join reaches it and is refused with 70100. That
  // proves the way works, and the proxy stays.
  room.setProxyServer({ websocketProxy: `ws://${service.host}` });
  await expect(join(room)).rejects.toMatchObject({ extraCode: 70100 });
  expect(room.proxy_ws).toBe(`ws://${service.host}`);
});

it("keeps its place after a lost connection, and enters anew when the place is gone", async () => {
  const room = createRoom();
  const states: string[] = [];
  await join(room);
  room.on("signal-connection-state-changed", ({ state }) => states.push(state));

  // Forgets the first join, so that the absence of "join" below speaks only of the time after the
  // drop.
  service.begin();
  service.dropConnections();
  await expect.poll(() => service.commands).toContain("reconnect");
  await expect.poll(() => states).toEqual(["DISCONNECTED", "RECONNECTING", "CONNECTED"]);
  expect(service.commands).not.toContain("join");

  service.begin({ reconnect: { code: 70101 } });
  service.dropConnections();
  await expect.poll(() => service.commands).toContain("join");
  // The command in the list shows only that the request was sent; the tiny id shows that its
  // answer has been taken in.
  await expect.poll(() => room.signalChannel?.getSignalInfo().tinyId).toBeDefined();
  await room.leave();
});

// The first case is lost by its state. The second looks connected but has empty statistics, so
// only the check for silence finds it.
it.each([
  ["the browser calls lost", { connectionState: "disconnected" }],
  ["bring nothing", { connectionState: "connected", getStats: async () => new Map() }],
])("builds media anew that %s once there is another line to the service", async (_, lost) => {
  const room = createRoom();
  await join(room);
  const startReconnection = vi.fn<() => Promise<void>>(async () => {});
  const getPeerConnection = () => lost;
  // Has just what the check for lost connections and the closing at `leave` call.
  const connection = { getPeerConnection, startReconnection, close: () => {} };
  room.singlePC = connection as unknown as SinglePeerConnection;
  service.dropConnections();
  await expect.poll(() => startReconnection.mock.calls.length, { timeout: 5000 }).toBe(1);
  await room.leave();
});

it("gives up with an error when nobody lets it in again", async () => {
  const room = createRoom();
  await join(room);
  const error = new Promise((resolve) => room.on("error", resolve));
  // With both the old place and a new join refused there is no way back in, and the room has to
  // emit "error".
  service.begin({ reconnect: { code: 70101 }, ...refusedJoin });
  service.dropConnections();
  expect(await error).toMatchObject({ message: expect.stringContaining("garden") });
  await room.leave();
});

it("lets nobody into the same live room twice, and the first one stays in it", async () => {
  const [first, second] = [createRoom(), createRoom()];
  await join(first, { scene: "live" });
  // A call in the other scene comes and goes in between: its leaving must not free the live place
  // that `first` holds.
  const call = createRoom();
  await join(call);
  await call.leave();
  // Tried twice, because a refused attempt must not free the place either.
  for (let attempt = 0; attempt < 2; attempt++) {
    await expect(join(second, { scene: "live" })).rejects.toThrow("avoid repeated join");
  }
  await first.leave();
  await join(second, { scene: "live" });
  await second.leave();
});

it("ends a join when it is destroyed, but not a call", async () => {
  const room = createRoom();
  service.answer("join", undefined);
  // The expectation is attached before `destroy`, so that the rejection has a handler when it
  // comes.
  const joining = expect(join(room)).rejects.toThrow("client was destroyed");
  await expect.poll(() => service.commands).toContain("join");
  room.destroy();
  await joining;

  service.begin();
  const call = createRoom();
  await join(call);
  // The refusal has to come before anything is taken down, which is why the channel is still
  // connected afterwards.
  expect(() => call.destroy()).toThrow("leave() before destroy()");
  expect(call.signalChannel?.isConnected).toBe(true);
  await call.leave();
  call.destroy();
});

it("tells when a firewall seems to stop the media that all share", () => {
  const connection = new Emitter<SharedConnectionEvents>();
  const createSharedConnection = () => connection as SinglePeerConnection;
  const room = new Room({}, createFakeParts({ createSharedConnection }));
  const handleFirewall = vi.fn();
  room.on("firewall-restriction", handleFirewall);
  // Called directly, without a join: only the passing on of the event matters here.
  room.createSharedConnection({} as SignalChannel);
  connection.emit("firewall-restriction");
  expect(handleFirewall).toHaveBeenCalledOnce();
});

it("asks the service to relay and hands its answer on, but none of a room that was left", async () => {
  const room = createRoom();
  await expect(room.sendStartMixTranscode({})).rejects.toThrow("not join");
  await join(room);
  service.begin({ start_push_user_cdn: { code: 70114 }, start_mcu_mix: undefined });
  const answer = await room.sendStartPublishCDN({ url: "rtmp://elsewhere" }, false);
  // A refusal by the service is handed back as an answer and not thrown.
  expect(answer?.data.code).toBe(70114);
  expect(service.commands).toContain("start_push_user_cdn");

  const mixing = room.sendStartMixTranscode({});
  // The mixing request is still without an answer; leaving has to settle it with `undefined`
  // instead of letting it hang.
  await room.leave();
  expect(await mixing).toBeUndefined();
});
