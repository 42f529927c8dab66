/*
 * Drives the detector and the duration calculator through the shared `innerEmitter`, as the room
 * would, and reads their totals back under the key "anna_main". One faked room, with a remote user
 * and an own camera, serves all tests, so state that must not carry over lives in the object that
 * each test creates and destroys. Freezes and call spans are timed by moving the fake clock,
 * picture gaps by the `presentationTime` handed to the frame callback.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import type { Room } from "../room/room.ts";
import type { PlayerStateChange } from "../track/players/media-player.ts";
import type { RemoteVideoTrack } from "../track/remote-video-track.ts";
import { BadCaseDetector } from "./bad-case-detector.ts";
import { CallDurationCalculator } from "./call-duration.ts";
import type { HeartbeatReport } from "./heartbeat-record.ts";

const VIDEO_FLAG = 1;
/**
 * Plays the document. The tests dispatch "visibilitychange" on this very object, so the code under
 * test has to find it as the global `document`.
 */
const page = Object.assign(new EventTarget(), { hidden: false });
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", page);
});
afterEach(() => void vi.useRealTimers());

const camera = {
  kind: "video",
  isMediaTrackActive: true,
  isPublished: true,
  stat: { bytesSent: 9 },
};
const room = { userId: "ben", localTracks: new Set([camera]) } as unknown as Room;
/**
 * Not the same object as `track` below: the calculator looks up this one in
 * `remotePublishedUserMap` when a stream is published again, and reads only `isSubscribed` from
 * it.
 */
const user = { remoteVideoTrack: { isSubscribed: true } };
Object.assign(room, { remotePublishedUserMap: new Map([["anna", user]]) });
const track = {
  userId: "anna",
  streamType: "main",
  kind: "video",
  isRemote: true,
  isSubscribed: true,
  isRemotePublished: true,
  decodeFPS: 30,
  room,
} as RemoteVideoTrack;

/**
 * "PAUSED" with the reason "mute" opens a data freeze, "PLAYING" closes it and marks the stream as
 * played.
 */
function changePlayer(state: PlayerStateChange["state"], reason: string): void {
  innerEmitter.emit(INNER_EVENT.PLAYER_STATE_CHANGED, { type: "video", state, reason, track });
}

it.each([
  { name: "a short pause is none", pause: 400, total: 0, beat: undefined, count: 0 },
  { name: "a long one counts 5 s", pause: 8000, total: 5000, beat: { duration: 8000 }, count: 1 },
])("tells how long no data came: $name", ({ pause, total, beat, count }) => {
  const detector = new BadCaseDetector(room);
  changePlayer("PAUSED", "mute");
  vi.advanceTimersByTime(pause);
  changePlayer("PLAYING", "unmute");
  // The total caps each freeze at 5000 ms, while the monitor below keeps the full 8000. The pause
  // of 400 ms is under the limit of 500 and leaves a trace in neither.
  expect(detector.getDataFreezeDuration("anna_main")).toEqual({ dataFreeze: total, count });
  expect(detector.getMonitorFreeze().get("anna_main")).toEqual(beat);

  innerEmitter.emit(INNER_EVENT.LEAVE_SUCCESS, { room, roomId: "garden" });
  expect(detector.getDataFreezeDuration("anna_main").count).toBe(0);
  detector.destroy();
});

it("tells how long shown pictures stood still, but not while nobody looked or nothing was sent", () => {
  let show: ((now: number, picture: { presentationTime: number }) => void) | undefined;
  // Keeps the callback registered last, so `showAt` can present pictures by hand. A new callback
  // has to be registered after each picture for the next one to be noticed.
  const element = { requestVideoFrameCallback: (callback: typeof show) => (show = callback) };
  const player = { element } as never;
  const detector = new BadCaseDetector(room);
  const showAt = (...times: number[]) => {
    for (const presentationTime of times) show?.(0, { presentationTime });
  };
  innerEmitter.emit(INNER_EVENT.REMOTE_VIDEO_PLAY_START, { track, player });
  showAt(1000, 1500, 2200);
  // The jump from 2200 to 60,000 must not count, because the page's visibility changed in between.
  page.dispatchEvent(new Event("visibilitychange"));
  showAt(60_000, 60_030);
  // The end of publishing makes the detector forget the last picture, so the time from 60,030 to
  // 90,000 is no freeze.
  innerEmitter.emit(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, {
    room,
    prevMuteState: getMuteStateFromFlag(VIDEO_FLAG, "anna"),
    muteState: getMuteStateFromFlag(0, "anna"),
    flag: 0,
  });
  showAt(90_000, 99_000);
  // Of the gaps of 500, 700, 30 and 9000 ms two count: 700 in full and 9000 as 5000, which makes
  // 5700.
  expect(detector.getRenderFreezeDuration("anna_main")).toEqual({ renderFreeze: 5700, count: 2 });
  detector.destroy();
});

it("knows which stream was to be played and never was", () => {
  const detector = new BadCaseDetector(room);
  innerEmitter.emit(INNER_EVENT.PLAY_TRACK_START, { track });
  expect(detector.isBlackStream("anna_main")).toBe(true);
  changePlayer("PLAYING", "playing");
  expect(detector.isBlackStream("anna_main")).toBe(false);
  detector.destroy();
});

it("reports a camera whose encoder has stopped once, until it has worked again", () => {
  const upload = vi.spyOn(eventLogger, "uploadEvent").mockReturnValue();
  const detector = new BadCaseDetector(room);
  const beat = (times: number, fps: number) => {
    const picture = {
      uint32_video_stream_type: 2,
      uint32_video_capture_fps: 15,
      uint32_video_codec_bitrate: 1000 * fps,
      uint32_video_enc_fps: fps,
    };
    const msg_up_stream_info = { msg_video_status: [picture], msg_audio_status: {} };
    for (let count = 0; count < times; count++) {
      const report = { msg_up_stream_info } as HeartbeatReport;
      innerEmitter.emit(INNER_EVENT.HEARTBEAT_REPORT, { room, report });
    }
  };
  // Pictures are captured at 15 a second but none is encoded. The fourth such heartbeat must not
  // bring a second event.
  beat(4, 0);
  const event = { log: "stat-videoEncodeFailedDuringCall", userId: "ben" };
  expect(upload.mock.calls).toEqual([[event]]);
  // One heartbeat with a working encoder arms the report again, and three bad ones are then enough
  // for the second event.
  beat(1, 15);
  beat(3, 0);
  expect(upload).toHaveBeenCalledTimes(2);
  detector.destroy();
});

it("measures how long a stream was published and subscribed", () => {
  const durations = new CallDurationCalculator(room);
  const publish = (before: number, flag: number) =>
    innerEmitter.emit(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, {
      room,
      prevMuteState: getMuteStateFromFlag(before, "anna"),
      muteState: getMuteStateFromFlag(flag, "anna"),
      flag,
    });
  innerEmitter.emit(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, { track });
  // The repeated event must not open a second span. With two of them the end of publishing would
  // stop only one, and the other would run on through the 5000 ms without a stream.
  innerEmitter.emit(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, { track });
  vi.advanceTimersByTime(1000);
  publish(VIDEO_FLAG, 0);
  vi.advanceTimersByTime(5000);
  publish(0, VIDEO_FLAG);
  vi.advanceTimersByTime(300);
  // 1000 ms before the pause and 300 after it; the 5000 between them don't count.
  expect(durations.getDuration("anna_main", "video")).toBe(1300);
  expect(durations.getDuration("anna_main", "audio")).toBe(0);

  innerEmitter.emit(INNER_EVENT.LEAVE_SUCCESS, { room, roomId: "garden" });
  expect(durations.getDuration("anna_main", "video")).toBe(0);
  durations.destroy();
});
