/*
 * Runs a real monitor against a stubbed room, connection and signal channel, with time moved by
 * fake timers. What is pushed over the signal channel is rated at once and can be checked without
 * moving time. What the connections count needs two ticks: one reads it, and the next one
 * announces it.
 */
import { Emitter } from "#common";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { NetworkQualityMonitorEvent } from "../base/enums.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { NetworkStatisticsPush } from "../protocol/index.ts";
import type { Room } from "../room/room.ts";
import { SignalChannelEvent } from "../room/signal/commands.ts";
import type { SignalChannel } from "../room/signal/signal-channel.ts";
import {
  getNetworkQuality,
  NetworkQualityMonitor,
  type NetworkQualityEvent,
} from "./network-quality.ts";

loggerManager.setLogLevel(5);
// The monitor starts its 2 s timer in its constructor, so the fake clock has to be in place before
// a test calls `createCall`.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// A value equal to a limit still gets the better level: 50 % and 500 ms give 4, 51 % gives 5.
// Where loss and round trip disagree, the worse one wins, as with 5 % and 400 ms.
it.each([
  { loss: 0, rtt: 0, level: 1 },
  { loss: 10, rtt: 100, level: 1 },
  { loss: 0, rtt: 101, level: 2 },
  { loss: 21, rtt: 0, level: 3 },
  { loss: 5, rtt: 400, level: 4 },
  { loss: 50, rtt: 500, level: 4 },
  { loss: 51, rtt: 20, level: 5 },
])("calls $loss % lost and $rtt ms level $level", ({ loss, rtt, level }) => {
  expect(getNetworkQuality(loss, rtt)).toBe(level);
});

/** Two users who are received over one connection, which counts what the test says. */
function createCall() {
  const counts = { packetsLost: 0, packetsReceived: 0 };
  // Built anew on each call, so the next reading sees what a test changed in `counts`. The packet
  // counts are running totals, and the round trip is in seconds: 0.02 is told as 20 ms.
  const reports = () =>
    new Map<string, object>([
      ["in", { type: "inbound-rtp", kind: "video", ...counts }],
      [
        "way",
        { type: "candidate-pair", nominated: true, state: "succeeded", currentRoundTripTime: 0.02 },
      ],
    ]);
  const connection = { connectionState: "connected", getStats: async () => reports() };
  const createUser = (userId: string) => ({
    userId,
    getPeerConnection: () => connection,
    remoteAudioTrack: { stat: {} },
    remoteVideoTrack: { stat: {} },
    setDelay: vi.fn(),
  });
  const users = new Map(["anna", "ben"].map((userId) => [userId, createUser(userId)]));
  const room = {
    getLogger: () => loggerManager.createLogger({ id: "r" }),
    remotePublishedUserMap: users,
    tinyIdToUserIdMap: new Map([["7", "ben"]]),
    scheduleResult: {},
    singlePC: { detectTCPAndUDP: vi.fn() },
    statsCollector: { isOutgoingLinePoor: false },
    uplinkConnection: { on: () => {}, getPeerConnection: () => connection },
  };
  const signalChannel = Object.assign(new Emitter<Record<string, unknown[]>>(), { rtt: 0 });
  const monitor = new NetworkQualityMonitor({
    room: room as unknown as Room,
    signalChannel: signalChannel as SignalChannel,
  });
  const told: NetworkQualityEvent[] = [];
  monitor.on(NetworkQualityMonitorEvent.NETWORK_QUALITY, (quality) => told.push(quality));
  const push = (data: Partial<NetworkStatisticsPush>, code = 0) =>
    signalChannel.emit("uplink-network-stats", { data: { code, data } });
  return { counts, connection, users, room, signalChannel, monitor, told, push };
}

it("tells what got lost to several people who share a connection", async () => {
  const { counts, users, room, monitor, told } = createCall();
  await vi.advanceTimersByTimeAsync(2100);
  Object.assign(counts, { packetsLost: 30, packetsReceived: 70 });
  // The tick at 4 s reads 30 lost of 100, and the one at 6 s tells it. 30 % isn't above the limit
  // of 30, so the level is 3 and not 4.
  await vi.advanceTimersByTimeAsync(4100);
  expect(told.at(-1)).toMatchObject({ downlinkNetworkQuality: 3, downlinkLoss: 30 });

  // No packets were added between the last two readings, so the loss falls back to 0: it is
  // counted per period and not since the start.
  await vi.advanceTimersByTimeAsync(2000);
  expect(told.at(-1)).toMatchObject({ downlinkNetworkQuality: 1, downlinkRTT: 20 });
  // A relay may be quicker.
  expect(room.singlePC.detectTCPAndUDP).toHaveBeenLastCalledWith({ uplinkRTT: 0, downlinkRTT: 20 });
  // An empty room is noticed before the event goes out, so a single tick is enough here.
  users.clear();
  await vi.advanceTimersByTimeAsync(2000);
  expect(told.at(-1)).toMatchObject({ downlinkNetworkQuality: 0, downlinkRTT: 0 });
  monitor.stop();
});

it("rates what is sent by what the service counts", () => {
  const { monitor, push, users, signalChannel, connection } = createCall();
  const sound = { expectAudPkg: 100, recvAudPkg: 65, expectVidPkg: 0, recvVidPkg: 0 };
  push({ ...sound, rtt: 40, wsRtt: 9, delay: [{ srcTinyId: "7", audioDelay: 5, videoDelay: 6 }] });
  expect(monitor).toMatchObject({ uplinkNetworkQuality: 4, uplinkLoss: 35, uplinkRTT: 40 });
  expect(signalChannel.rtt).toBe(9);
  expect(users.get("ben")?.setDelay).toHaveBeenCalledWith({ audioDelay: 5, videoDelay: 6 });

  // An answer with an error code and one without packets both leave the last rating alone; the
  // first would otherwise bring the loss down to 0.
  push({ ...sound, recvAudPkg: 100, rtt: 40 }, 1);
  push({ expectAudPkg: 0, recvAudPkg: 0, expectVidPkg: 0, recvVidPkg: 0, rtt: 1 });
  expect(monitor.uplinkLoss).toBe(35);

  connection.connectionState = "failed";
  push({ ...sound, rtt: 40 });
  expect(monitor.uplinkNetworkQuality).toBe(6);
  // The signal channel is back, which lifts 6 to 5. The uplink itself is still `failed`, so the
  // next tick puts 6 back.
  signalChannel.emit(SignalChannelEvent.STATE_CHANGED, { state: "CONNECTED" });
  expect(monitor.uplinkNetworkQuality).toBe(5);
  // Nothing is counted any more.
  vi.advanceTimersByTime(2100);
  expect(monitor.uplinkNetworkQuality).toBe(6);
  monitor.stop();
});

it("calls the line poor when the service does, or when the own picture suffers", async () => {
  const { monitor, push, room, told } = createCall();
  const isPoor = async () => {
    await vi.advanceTimersByTimeAsync(2100);
    return told.at(-1)?.isLinePoor;
  };
  push({ isLinePoor: true });
  expect(await isPoor()).toBe(true);
  push({ isLinePoor: false });
  expect(await isPoor()).toBe(false);
  room.statsCollector.isOutgoingLinePoor = true;
  expect(await isPoor()).toBe(true);
  monitor.stop();
});

it("times requests to the hosts that the service names, while a round trip takes long", async () => {
  // The request fails after 900 ms, and that time still counts as the cost of the host.
  const request = vi.spyOn(globalThis, "fetch").mockImplementation(async () => {
    await new Promise((resolve) => {
      setTimeout(resolve, 900);
    });
    throw new Error("Nobody is there.");
  });
  const { monitor, push, room, told } = createCall();
  const pingDomainInfo = { domain: ["near", "far"], rttThreshold: 100, interval: 60 };
  Object.assign(room.scheduleResult, { config: { pingDomainInfo } });
  await vi.advanceTimersByTimeAsync(2100);
  expect(told.at(-1)?.pingResults).toEqual({});

  push({ expectAudPkg: 9, recvAudPkg: 9, expectVidPkg: 0, recvVidPkg: 0, rtt: 300 });
  // The ticks at 4, 6 and 8 s all find 300 ms above the threshold of 100, but the interval of 60 s
  // lets only the first of them send requests.
  await vi.advanceTimersByTimeAsync(6000);
  expect(request).toHaveBeenCalledTimes(2);
  expect(told.at(-1)?.pingResults).toMatchObject({
    isPoorNetwork: true,
    data: [
      { domain: "near", cost: 900 },
      { domain: "far", cost: 900 },
    ],
  });
  monitor.stop();
});
