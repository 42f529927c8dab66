/*
 * Checks two timing cases of the shared uplink against a hand-made room: a track switched off
 * while its publishing is still under way, and media that the service fails to list. One sender
 * and one signal mock serve both tests, so the calls are cleared after each, and real timers are
 * restored.
 */
import { afterEach, expect, it, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { MutedFlag } from "../../protocol/index.ts";
import type { LocalAudioTrack } from "../../track/microphone-track.ts";
import type { Room } from "../room.ts";
import { SinglePcUplinkConnection } from "./shared-uplink.ts";

const CHECK_DELAY_MS = 10_000;
/**
 * Remembers the last track it was given, so a test can read what would be sent.
 */
const sender = {
  track: null as unknown,
  replaceTrack: vi.fn(async (track) => (sender.track = track)),
};
/**
 * Every request is answered with code 0, which the uplink takes as success.
 */
const sendWaitForResponseWithRetry = vi.fn(async () => ({ data: { code: 0 } }));

loggerManager.setLogLevel(5);
afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

function createUplink() {
  const connection = { getSenders: () => [sender] };
  const room = {
    singlePC: {
      on: vi.fn(),
      // The same connection object comes back each time, so the uplink sees no takeover and
      // announces its SSRCs once per call.
      getPeerConnection: () => connection,
      waitForPeerConnectionConnected: async () => {},
      encodedFrames: { setChange: vi.fn() },
      sections: {
        uplinkSSRC: {},
        setTransceiverDirection: vi.fn(),
        setBandwidth: vi.fn(),
        setStereo: vi.fn(),
      },
    },
    signalChannel: {
      sendWaitForResponseWithRetry,
      sendWaitForResponse: async () => ({ data: {} }),
    },
    publishState: { audio: true },
    getLogger: () => loggerManager.createLogger({ id: "r" }),
  };
  return new SinglePcUplinkConnection({
    userId: "ben",
    tinyId: "1",
    room: room as unknown as Room,
  });
}

function createMicrophone() {
  const track = {
    isPublishing: true,
    isMediaTrackActive: true,
    outMediaTrack: { getSettings: () => ({}) },
    profile: {},
  };
  return { ...track, on: vi.fn(), off: vi.fn() } as unknown as LocalAudioTrack & {
    isPublishing: boolean;
  };
}

it("sends nothing of what was switched off while the service was being told of it", async () => {
  const uplink = createUplink();
  const localAudioTrack = createMicrophone();
  const publishing = uplink.publish({ localAudioTrack });
  // `publish` has only reached its first wait here, so the track is withdrawn before it is placed
  // on the sender.
  localAudioTrack.isPublishing = false;
  await uplink.unpublish({ localAudioTrack });
  await publishing;
  expect(sender.track).toBeNull();
  expect(uplink.isMainStreamPublished).toBe(false);

  // The earlier withdrawal must leave nothing behind that keeps the same track from being
  // published later.
  localAudioTrack.isPublishing = true;
  await uplink.publish({ localAudioTrack });
  expect(sender.track).toBe(localAudioTrack.outMediaTrack);
});

it("announces once more what the service doesn't list after a while", async () => {
  vi.useFakeTimers();
  const uplink = createUplink();
  // The flag has to differ from 0 first, because setting an unchanged flag starts no check.
  uplink.flag = MutedFlag.AUDIO;
  await uplink.publish({ localAudioTrack: createMicrophone() });
  // Forgets the request made by publishing itself, so that only the repeated announcement is
  // counted.
  sendWaitForResponseWithRetry.mockClear();
  uplink.flag = 0;
  await vi.advanceTimersByTimeAsync(CHECK_DELAY_MS);
  expect(sendWaitForResponseWithRetry).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ command: "publish/v2" }),
  );
});
