/*
 * Tests the behaviour of remote tracks through a video track whose player and room are replaced.
 * Each test starts with a new track, fake timers, and a pipeline and network quality set back to
 * their defaults. Tests change the published flags, deliver a picture or move the clock, then look
 * at the calls that reached the player or at the events of the track.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { MediaType, MutedFlag } from "../base/enums.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import type { FrameProcessor } from "./frame-pipelines.ts";
import { RemoteVideoTrack } from "./remote-video-track.ts";

const decodePipeline: (FrameProcessor | undefined)[] = [];
const networkQuality = { downlinkNetworkQuality: 1 };
let downlink: { userId: string; tinyId: string; flag: number };
let track: RemoteVideoTrack;
let play: ReturnType<typeof vi.fn>;
let stop: ReturnType<typeof vi.fn>;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("MediaError", { MEDIA_ERR_DECODE: 3 });
  networkQuality.downlinkNetworkQuality = 1;
  // Emptied in place, because the rooms share this one array.
  decodePipeline.length = 0;
  const room = {
    sdkAppId: 1,
    userId: "me",
    networkQuality,
    getLogger: () => loggerManager.createLogger({ id: "room" }),
    changeType: vi.fn(),
    remotePublishedUserMap: new Map(),
    videoManager: {
      decodePipeline,
      changeInput: (changed: RemoteVideoTrack) =>
        changed.setOutputMediaStreamTrack(changed.mediaTrack),
    },
  } as unknown as Room;
  // Worked out from the flag at each read, so a test only has to change the flag.
  downlink = Object.defineProperty({ userId: "anna", tinyId: "2", flag: 0 }, "muteState", {
    get: () => getMuteStateFromFlag(downlink.flag, "anna"),
  });
  track = new RemoteVideoTrack(room, downlink as Downlink);
  play = vi.fn(() => Promise.resolve());
  stop = vi.fn();
  // Equal counts mean stopped: 0 and 0 at first, 1 and 0 while playing, 1 and 1 after a stop. A
  // second stop in a row would make it look as if it were playing.
  const isStopped = () => play.mock.calls.length === stop.mock.calls.length;
  Object.defineProperties(track.player, {
    play: { value: play },
    stop: { value: stop },
    isStopped: { get: isStopped },
  });
});

afterEach(() => void vi.useRealTimers());

/**
 * The flag has to change first, since the track reads the mute state through it when told.
 */
function publish(flag: number): void {
  downlink.flag = flag;
  track.onFlagChanged();
}

async function receive(): Promise<void> {
  // A real EventTarget, so that listeners can be added to the picture.
  const picture = Object.assign(new EventTarget(), {
    kind: "video",
    readyState: "live",
    getSettings: () => ({}),
  });
  await track.setInputMediaStreamTrack(picture as unknown as MediaStreamTrack);
}

it("plays while the picture is published, subscribed and there", async () => {
  publish(MutedFlag.VIDEO);
  await track.play();
  let finish = () => {};
  // The executor runs at once, so finish already holds the real resolver when subscribe gets the
  // promise.
  const subscribed = track.subscribe(new Promise<void>((resolve) => (finish = resolve)));
  expect(track.isAvailable).toBe(true);
  await receive();
  // The picture is there and published, but the subscription is still pending, and that alone
  // holds the player back.
  expect(play).not.toHaveBeenCalled();

  finish();
  await subscribed;
  expect(play).toHaveBeenCalledTimes(1);
  publish(MutedFlag.VIDEO | MutedFlag.VIDEO_MUTE);
  expect(stop).toHaveBeenCalledTimes(1);
  publish(MutedFlag.VIDEO);
  expect(play).toHaveBeenCalledTimes(2);

  track.unsubscribe();
  expect(track.isAvailable).toBe(false);
  expect(stop).toHaveBeenCalledTimes(2);
});

it("answers a refused subscription, and can be subscribed again", async () => {
  const refusal = new Error("refused");
  // A refusal doesn't reject: the promise resolves with an error that carries the refusal as its
  // cause.
  expect(await track.subscribe(Promise.reject(refusal))).toMatchObject({ cause: refusal });
  expect(track.isSubscribed).toBe(false);
  await track.subscribe();
  expect(track.isSubscribed).toBe(true);
});

it("doesn't wait for ever for a picture that never comes", async () => {
  const waiting = track.waitHasMediaTrack();
  // The async form also lets promise callbacks run between timers, which the waiting code depends
  // on.
  await vi.advanceTimersByTimeAsync(5000);
  await expect(waiting).resolves.toBeUndefined();

  await receive();
  // This promise never settles, so a start that waited for the player alone would hang.
  play.mockReturnValue(new Promise(() => {}));
  const starting = track.play();
  await vi.advanceTimersByTimeAsync(5000);
  await expect(starting).resolves.toBeUndefined();
});

it("ends all waiting as soon as somebody has left, subscribed or not", async () => {
  // Played but never subscribed, so closing has to stop the player without a subscription to end.
  await track.play();
  const waiting = track.waitHasMediaTrack();
  track.close();
  await expect(waiting).rejects.toThrow("anna or this side has left");
  expect(stop).toHaveBeenCalled();
  expect(() => track.throwIfClosed()).toThrow("has left");
});

// Only the first row meets all conditions: bytes received, no frame decoded and a good network.
// The others each break one of them; quality 4 excuses the decoder, while the default of 1
// doesn't.
it.each([
  { name: "a picture that comes and is never decoded", stat: { bytesReceived: 9 }, isTold: true },
  { name: "a picture that never comes", stat: {}, isTold: false },
  { name: "one that was decoded", stat: { bytesReceived: 9, framesDecoded: 1 }, isTold: false },
  { name: "a bad network", stat: { bytesReceived: 9 }, quality: 4, isTold: false },
])("tells of decoders that fail: $name", async ({ stat, quality = 1, isTold }) => {
  const handleFailure = vi.fn();
  track.on("decode-failed", handleFailure);
  networkQuality.downlinkNetworkQuality = quality;
  publish(MutedFlag.VIDEO);
  await track.play();
  await track.subscribe();
  // Set before the clock moves, so the figures are in place when the check falls due after 5000
  // ms.
  Object.assign(track.stat, stat);
  await vi.advanceTimersByTimeAsync(5000);
  expect(handleFailure).toHaveBeenCalledTimes(isTold ? 1 : 0);
});

it("tells nothing of whoever is muted until they have been seen for a while", async () => {
  const handleFailure = vi.fn();
  track.on("decode-failed", handleFailure);
  publish(MutedFlag.VIDEO);
  await track.play();
  await track.subscribe();
  Object.assign(track.stat, { bytesReceived: 9 });
  await vi.advanceTimersByTimeAsync(4000);
  publish(MutedFlag.VIDEO | MutedFlag.VIDEO_MUTE);
  // Asked for explicitly while muted, and the minute that follows must stay silent as well.
  track.checkDecodeResult();
  await vi.advanceTimersByTimeAsync(60_000);
  publish(MutedFlag.VIDEO);
  // The 4000 ms before the mute don't count: 4000 after it are still too few, and only the next
  // 1000 complete the 5000 needed.
  await vi.advanceTimersByTimeAsync(4000);
  expect(handleFailure).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(handleFailure).toHaveBeenCalledTimes(1);
});

it("passes frames through the plug-ins in their order, until one drops them", () => {
  // Strings stand in for frames, so the result shows which plug-ins ran and in what order.
  const add =
    (name: string) =>
    ({ frame }: { frame: EncodedFrame }) =>
      `${frame as unknown as string}${name}` as unknown as EncodedFrame;
  decodePipeline[0] = add("a");
  // The slots between 0 and 3 are empty and must be passed over: "-" becomes "-a", then "-ab".
  decodePipeline[3] = add("b");
  expect(track.decodeFrame("-" as unknown as EncodedFrame)).toBe("-ab");
  // Slot 1 now lies between the two. Had "b" still run after the drop, the result would be a
  // string and not undefined.
  decodePipeline[1] = () => undefined;
  expect(track.decodeFrame("-" as unknown as EncodedFrame)).toBeUndefined();
});

it("begins the next subscription with the large picture", async () => {
  await track.subscribe();
  track.setMediaType(MediaType.SMALL_VIDEO);
  track.unsubscribe();
  // The small picture was chosen, yet leaving asks the room for false, so the choice doesn't
  // outlive the subscription.
  expect(track.room.changeType).toHaveBeenCalledWith(false, downlink);
});
