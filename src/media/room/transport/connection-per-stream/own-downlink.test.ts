/*
 * Checks that a subscription asked for during a rebuild is what the service hears last.
 * createDownlink wires a DownlinkConnection to a fake peer connection and to a fake signal channel
 * that answers at once and records the requested media in heard. The test subscribes to video,
 * starts a reconnection, asks for sound as well while that is under way, and then looks at the
 * last entry of heard.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../../../base/reports/logger.ts";
import { MediaType } from "../../../base/enums.ts";
import { SignalCommand, type WantedMedia } from "../../../protocol/index.ts";
import type { Room } from "../../room.ts";
import type { SignalChannel } from "../../signal/signal-channel.ts";
import type { CreateReceivedTracks } from "../received-tracks.ts";
import { DownlinkConnection } from "./own-downlink.ts";

loggerManager.setLogLevel(5);

/** Takes a moment for a description, as browsers do, and works at once. */
class FakeConnection {
  connectionState = "new";
  localDescription = { sdp: "v=0\r\n" };
  onconnectionstatechange = () => {};
  addTransceiver = () => {};
  getReceivers = () => [];
  getStats = async () => new Map();
  setLocalDescription = async () => {};
  close = () => {};

  async createOffer() {
    // These 10 ms leave a gap in which the test can call subscribe while a rebuild still waits for
    // its offer.
    await new Promise((resolve) => setTimeout(resolve, 10));
    return this.localDescription;
  }

  async setRemoteDescription() {
    // The state changes before the handler runs, so a handler that reads connectionState finds it
    // connected.
    this.connectionState = "connected";
    this.onconnectionstatechange();
  }
}

beforeEach(() => void vi.stubGlobal("RTCPeerConnection", FakeConnection));

function createDownlink() {
  const heard: WantedMedia[] = [];
  const ask = async ({ command, data }: { command: SignalCommand; data: WantedMedia }) => {
    // An UNSUBSCRIBE carries only ids and no media flags, so it is left out of heard.
    if (command !== SignalCommand.UNSUBSCRIBE) heard.push(data);
    return { data: { code: 0, data: { type: "answer", sdp: "v=0\r\n" } } };
  };
  const signalChannel = {
    isConnected: true,
    sendWaitForResponse: ask,
    sendWaitForResponseWithRetry: ask,
  } as unknown as SignalChannel;
  const room = {
    signalChannel,
    userId: "ben",
    getLogger: () => loggerManager.createLogger({ id: "room" }),
    getIceServers: () => [],
    getIceTransportPolicy: () => "all",
    checkSystemResult: { detail: {} },
  } as unknown as Room;
  const voice = { isSubscribed: false, mediaType: MediaType.AUDIO, emit: () => {} };
  const picture = { isSubscribed: true, mediaType: MediaType.BIG_VIDEO, emit: () => {} };
  const createTracks = (() => ({
    remoteAudioTrack: voice,
    remoteVideoTrack: picture,
    remoteAuxiliaryTrack: { emit: () => {} },
  })) as unknown as CreateReceivedTracks;
  const options = { userId: "anna", tinyId: "1", room, signalChannel, createTracks };
  return { downlink: new DownlinkConnection(options), voice, heard };
}

it("asks in the end for what was wanted last, also while its connection is built anew", async () => {
  const { downlink, voice, heard } = createDownlink();
  const nothing = { audio: false, video: false, smallVideo: false, auxiliary: false };
  await downlink.subscribe({ ...nothing, video: true }, "main");

  const rebuilding = downlink.startReconnection();
  // Gives the reconnection one timer round to get going before the next subscription is made.
  await new Promise((resolve) => setTimeout(resolve));
  const subscribing = downlink.subscribe({ ...nothing, audio: true, video: true }, "main");
  voice.isSubscribed = true;
  await Promise.all([rebuilding, subscribing]);
  // Only the last entry counts; an earlier one may still ask for video alone.
  expect(heard.at(-1)).toMatchObject({ audio: true, bigVideo: true });
});
