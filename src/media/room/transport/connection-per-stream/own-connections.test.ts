/*
 * Runs the real downlink and uplink classes against a fake browser connection and a fake signal
 * channel. createRoom() can lose the first offers and records in heard the subscriptions and
 * publications that got through, in order. The tests compare these records with what was wanted
 * last. Timers are real, so the delay inside the fake offer decides what happens during a rebuild.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { CoreRtcError } from "../../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../../base/errors/error-codes.ts";
import { loggerManager } from "../../../base/reports/logger.ts";
import { MediaType } from "../../../base/enums.ts";
import { SignalCommand } from "../../../protocol/index.ts";
import type { LocalAudioTrack } from "../../../track/microphone-track.ts";
import type { Room } from "../../room.ts";
import type { SignalChannel } from "../../signal/signal-channel.ts";
import type { CreateReceivedTracks } from "../received-tracks.ts";
import { DownlinkConnection } from "./own-downlink.ts";
import { UplinkConnection } from "./own-uplink.ts";

loggerManager.setLogLevel(5);

/** Takes a moment for a description, as browsers do, and works at once. */
class FakeConnection {
  /**
   * Goes from "new" straight to "connected" once the answer is set.
   */
  connectionState = "new";
  localDescription = { sdp: "v=0\r\n" };
  onconnectionstatechange = () => {};
  addTransceiver = () => {};
  getReceivers = () => [];
  getSenders = () => [];
  getStats = async () => new Map();
  setLocalDescription = async () => {};
  close = () => {};

  async createOffer() {
    // Leaves a gap of 10 ms in which a test can change its wishes while a connection is being
    // made.
    await new Promise((resolve) => setTimeout(resolve, 10));
    return this.localDescription;
  }

  async setRemoteDescription() {
    // Set before the handler is called, because the handler reads the state from the connection.
    this.connectionState = "connected";
    this.onconnectionstatechange();
  }
}

beforeEach(() => {
  // Has to be in place before a connection is opened, as the classes take RTCPeerConnection from
  // the global scope.
  vi.stubGlobal("RTCPeerConnection", FakeConnection);
  vi.stubGlobal("MediaStream", class {});
});

/** The first offers are lost on the way. */
function createRoom({ lostOffers = 0 } = {}) {
  const heard: unknown[] = [];
  const ask = async ({ command, data }: { command: SignalCommand; data: object }) => {
    const isOffer = command === SignalCommand.SUBSCRIBE || command === SignalCommand.PUBLISH;
    // With lostOffers 1 the first offer finds 1 and fails, the second finds 0 and passes. Other
    // commands don't touch the number, as isOffer is tested first.
    if (isOffer && lostOffers-- > 0)
      throw new CoreRtcError({ code: CoreErrorCode.API_CALL_TIMEOUT });
    // Reached only by requests that weren't lost, so heard shows what the service really got.
    if (isOffer || command === SignalCommand.SUBSCRIBE_CHANGE) heard.push(data);
    return { data: { code: 0, data: { type: "answer", sdp: "v=0\r\n" } } };
  };
  // Both ways of sending share one function that doesn't retry, so a lost offer surfaces at once
  // as a timeout.
  const signalChannel = {
    isConnected: true,
    sendWaitForResponse: ask,
    sendWaitForResponseWithRetry: ask,
  } as unknown as SignalChannel;
  const room = {
    signalChannel,
    userId: "ben",
    publishState: { audio: true },
    getLogger: () => loggerManager.createLogger({ id: "room" }),
    getIceServers: () => [],
    getIceTransportPolicy: () => "all",
    checkSystemResult: { detail: {} },
  } as unknown as Room;
  return { options: { userId: "anna", tinyId: "1", room, signalChannel }, heard };
}

function createDownlink(settings?: { lostOffers: number }) {
  const { options, heard } = createRoom(settings);
  // Not subscribed at first; the first test switches it on by hand while the connection is
  // rebuilt.
  const voice = { isSubscribed: false, mediaType: MediaType.AUDIO, emit: () => {} };
  const picture = { isSubscribed: true, mediaType: MediaType.BIG_VIDEO, emit: () => {} };
  const createTracks = (() => ({
    remoteAudioTrack: voice,
    remoteVideoTrack: picture,
    remoteAuxiliaryTrack: { emit: () => {} },
  })) as unknown as CreateReceivedTracks;
  return { downlink: new DownlinkConnection({ ...options, createTracks }), voice, heard };
}

const nothing = { audio: false, video: false, smallVideo: false, auxiliary: false };

it("asks in the end for what was wanted last, also while its connection is built anew", async () => {
  const { downlink, voice, heard } = createDownlink();
  await downlink.subscribe({ ...nothing, video: true }, "main");

  const rebuilding = downlink.startReconnection();
  // Lets the rebuild begin but not end, since its offer takes 10 ms.
  await new Promise((resolve) => setTimeout(resolve));
  const subscribing = downlink.subscribe({ ...nothing, audio: true, video: true }, "main");
  // Set while the calls are still pending, so that whichever request goes out last can find the
  // voice wanted.
  voice.isSubscribed = true;
  await Promise.all([rebuilding, subscribing]);
  // Only the last request matters, be it an offer or a change of the subscription.
  expect(heard.at(-1)).toMatchObject({ audio: true, bigVideo: true });
});

it("sees and is heard though the line was lost while the first connection was made", async () => {
  const { downlink, heard } = createDownlink({ lostOffers: 1 });
  // Resolves although the first offer times out: that error counts as a loss, so the connection is
  // built anew and a second offer is sent.
  await downlink.subscribe({ ...nothing, video: true }, "main");
  // Exactly one record: the lost offer left none, and the rebuilt connection asked just once.
  expect(heard).toEqual([expect.objectContaining({ bigVideo: true })]);

  const { options, heard: published } = createRoom({ lostOffers: 1 });
  const uplink = new UplinkConnection(options);
  const voice = { isPublishing: true, profile: {}, on: () => {} } as unknown as LocalAudioTrack;
  await uplink.publish({ localAudioTrack: voice });
  expect(published).toEqual([expect.objectContaining({ state: { audio: true } })]);
  // The track is still held after the rebuild, not only announced to the service.
  expect(uplink.localMainAudioTrack).toBe(voice);
});
