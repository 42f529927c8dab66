/*
 * Checks how a local track is published, with a fake room and fake timers in place of the service
 * and the clock. `giveOutput` makes the camera ready, `publish` starts the transition and
 * `room.list` plays the service's answer. Changes of the publishing state are gathered in
 * `changes` as short texts, so a test can compare whole sequences.
 */
import { Emitter } from "#common";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { LocalTrackEvent, MediaType, MutedFlag } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { defaultBigVideoProfile } from "../base/profiles.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { RoomEvents } from "../room/room-base.ts";
import type { Room } from "../room/room.ts";
import { LocalTrack } from "./local-track.ts";
import type { LocalPublishStateChange } from "./track-events.ts";

class Camera extends LocalTrack {
  profile = defaultBigVideoProfile;

  constructor() {
    super({ mediaType: MediaType.BIG_VIDEO });
  }

  async capture(): Promise<never> {
    throw new Error("there is none");
  }

  async switchDevice(): Promise<void> {}
}

class FakeRoom extends Emitter<RoomEvents> {
  readonly userId = "anna";
  readonly localTracks = new Set();
  readonly networkQuality = { uplinkNetworkQuality: 1 };
  localPublishFlag = 0;
  heartbeatCount = 0;

  getLogger() {
    return loggerManager.createLogger({ id: "room" });
  }

  /**
   * The flag is stored before the event goes out, so a listener that reads `localPublishFlag`
   * finds the new value.
   */
  list(flag: number): void {
    this.localPublishFlag = flag;
    this.emit("local-publish-flag-changed", flag);
  }
}

let room: FakeRoom;
let camera: Camera;
let changes: string[];

beforeEach(() => {
  vi.useFakeTimers();
  room = new FakeRoom();
  camera = new Camera();
  changes = [];
  // `filter(Boolean)` drops a missing reason, so a success reads "starting started" without a
  // trailing space.
  camera.on(
    LocalTrackEvent.PUBLISH_STATE_CHANGED,
    ({ prevState, state, reason }: LocalPublishStateChange) =>
      changes.push([prevState, state, reason].filter(Boolean).join(" ")),
  );
});

afterEach(() => {
  vi.useRealTimers();
});

function publish(uplinkPublish = Promise.resolve()): Promise<unknown> {
  return camera.publish(room as unknown as Room, uplinkPublish);
}

function giveOutput(): void {
  const picture = Object.assign(new EventTarget(), {
    kind: "video",
    readyState: "live",
    getSettings: () => ({}),
  });
  void camera.setInputMediaStreamTrack(picture as unknown as MediaStreamTrack);
}

test("is published once the service lists it", async () => {
  giveOutput();
  const published = publish();
  // Lets pending promises run without moving the clock, so the publishing is waiting for the list
  // by now.
  await vi.advanceTimersByTimeAsync(0);
  // Sound alone isn't this camera's flag, so it goes on waiting.
  room.list(MutedFlag.AUDIO);
  expect(camera.isPublishing).toBe(true);

  room.list(MutedFlag.AUDIO | MutedFlag.VIDEO);
  await published;
  expect(camera.isPublished).toBe(true);
  expect(room.localTracks).toContain(camera);
  expect(changes).toEqual(["stopped starting", "starting started"]);
});

test("tells why it isn't published, and never fails", async () => {
  // No output was given, so the track isn't ready: the steps of publishing don't run and no
  // "stopped starting" comes before the failure.
  await publish();
  expect(changes).toEqual(["starting stopped error"]);

  giveOutput();
  const message = "publish timeout";
  await publish(
    Promise.reject(new CoreRtcError({ code: CoreErrorCode.API_CALL_TIMEOUT, message })),
  );
  expect(changes.slice(1)).toEqual(["stopped starting", "starting stopped timeout"]);

  const published = publish();
  await vi.advanceTimersByTimeAsync(0);
  camera.unpublish();
  await published;
  // Index 3 is the new "stopped starting". Then `unpublish` tells of the stop itself, and the
  // cancelled publishing tells of it once more when it fails.
  expect(changes.slice(4)).toEqual(["starting stopped api-call", "starting stopped api-call"]);
  expect([camera.state, room.localTracks.size]).toEqual(["ready", 0]);
});

test.each([
  { bytesSent: 1000, heartbeats: 5, state: "publish", failures: 0 },
  { bytesSent: 0, heartbeats: 2, state: "publish", failures: 0 },
  { bytesSent: 0, heartbeats: 5, state: "ready", failures: 1 },
])(
  "notices an encoder that sends nothing: $bytesSent bytes in $heartbeats heartbeats",
  async ({ bytesSent, heartbeats, state, failures }) => {
    const handleFailure = vi.fn<() => void>();
    camera.on(LocalTrackEvent.ENCODE_FAILED, handleFailure);
    giveOutput();
    const published = publish();
    await vi.advanceTimersByTimeAsync(0);
    camera.stat = { bytesSent };
    room.heartbeatCount = heartbeats;
    // The room never lists the camera here, so the outcome hangs on bytes and heartbeats: no bytes
    // after two heartbeats is still accepted, after five it is a failure.
    await vi.advanceTimersByTimeAsync(10_000);

    await published;
    expect([camera.state, handleFailure.mock.calls.length]).toEqual([state, failures]);
  },
);
