/*
 * Runs the channel against a scripted service to check connecting, the wait for a greeting, and
 * reconnection after a loss or a change of network. Channels made through createChannel() are
 * destroyed after each test, whether it passed or not, and timers and globals are put back.
 */
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { ScriptedMediaService } from "../testing/scripted-media-service.ts";
import { createSignalChannel, type ChannelOptions } from "../testing/signal-channels.ts";
import { waitForSetup } from "./joining-waits.ts";
import type { SignalChannel } from "./signal-channel.ts";

const DEAD_ADDRESS = "ws://localhost:1";

loggerManager.setLogLevel(5);
const service = await ScriptedMediaService.start();
const channels: SignalChannel[] = [];

beforeEach(() => service.begin());
afterEach(() => {
  vi.useRealTimers();
  channels.splice(0).forEach((channel) => channel.destroy());
  service.dropConnections();
  vi.unstubAllGlobals();
});
afterAll(() => service.stop());

function createChannel(options?: ChannelOptions): SignalChannel {
  const channel = createSignalChannel(service, options);
  channels.push(channel);
  return channel;
}

it("joins over the backup address when the main one is dead", async () => {
  const channel = createChannel({ url: DEAD_ADDRESS });
  await waitForSetup(channel);
  expect(channel.getSignalInfo().clientIp).toBe("10.0.0.1");
});

it("doesn't wait for ever for a service that opens and says nothing", async () => {
  service.greets = false;
  // Only these two are replaced: the service's socket still has to open in real time, while the
  // wait for the greeting is moved forward by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const refused = expect(waitForSetup(createChannel())).rejects.toThrow("did not greet in time");
  await vi.advanceTimersByTimeAsync(10_000);
  await refused;
});

it("leaves a new socket alone until it has had time to speak", async () => {
  service.greets = false;
  const channel = createChannel({ isJoined: true });
  await channel.connect();
  // The socket was opened a moment ago, less than the longest allowed silence, so this call leaves
  // it in place.
  await channel.startReconnection();
  expect(channel.isConnected).toBe(true);
});

it("takes its place in the room again as soon as there is a new network", async () => {
  const page = new EventTarget();
  // Has to happen before the channel is made, because its constructor starts listening for a new
  // network.
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  vi.stubGlobal("removeEventListener", page.removeEventListener.bind(page));
  const channel = createChannel({ isJoined: true });
  await waitForSetup(channel);
  expect(channel.hasNewWay).toBe(false);

  // The first new socket is lost before it has an answer.
  service.answer("reconnect", undefined);
  page.dispatchEvent(new Event("online"));
  await expect.poll(() => service.commands).toEqual(["reconnect"]);
  service.answer("reconnect", {});
  // Cuts the new socket while its reconnect request is still open, so the channel has to connect
  // and ask a second time.
  service.dropConnections();
  await expect.poll(() => service.commands).toEqual(["reconnect", "reconnect"]);
  await expect.poll(() => channel.hasNewWay).toBe(true);
});
