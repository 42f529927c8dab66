/*
 * Sends call events through the real innerEmitter and checks which numbered records the queue
 * gives out for the user, in which order, and that it gives them out once.
 */
import { expect, test, vi } from "vitest";

import { ConnectionState, MediaType } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "./local-track.ts";
import { takeMonitorEvents } from "./monitor-events.ts";
import type { RemoteTrack } from "./remote-track.ts";

const { CONNECTED, DISCONNECTED, RECONNECTING } = ConnectionState;
/**
 * The recording code reads nothing of a room but its userId, so this much is enough.
 */
const room = { userId: "anna" } as Room;

test("tells each heartbeat what happened since the last one", () => {
  vi.useFakeTimers({ now: 5000 });
  // Needs no room: a recapture is filed under the track's own userId.
  const screen = { mediaType: MediaType.AUX_VIDEO, kind: "video", userId: "anna" } as LocalTrack;
  const change = { room, prevState: CONNECTED, state: DISCONNECTED, remoteUserId: "ben" };
  const remoteTrack = { isRemote: true, userId: "ben", room };

  innerEmitter.emit(INNER_EVENT.JOIN_SUCCESS, { room });
  // Records nothing, because a peer connection has no id for an end without a try to reconnect.
  // The next emit, coming from RECONNECTING, does record one.
  innerEmitter.emit(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, change);
  innerEmitter.emit(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, {
    ...change,
    prevState: RECONNECTING,
  });
  // Only the small video has an id; the screen is dropped.
  for (const mediaType of [MediaType.AUX_VIDEO, MediaType.SMALL_VIDEO])
    innerEmitter.emit(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, {
      track: { ...remoteTrack, mediaType } as RemoteTrack,
    });
  innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_RECAPTURE, { track: screen, error: new Error("gone") });
  innerEmitter.emit(INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED, {
    userId: "anna",
    remoteUserId: "ben",
    codec: "h265",
    isHWCodec: true,
    implementation: "hardware",
    prevImplementation: "",
  });

  const events = takeMonitorEvents("anna").map((event) => [
    event.uint32_event_id,
    event.str_userid,
    event.uint32_param1,
    event.uint32_param2,
    event.uint32_video_stream_type,
  ]);
  // Seven emits leave five records, in the order of the emits.
  expect(events).toEqual([
    [32788, undefined, undefined, undefined, undefined],
    [32802, "ben", undefined, undefined, undefined],
    [32803, "ben", undefined, undefined, undefined],
    [2003, undefined, 8, undefined, 7],
    [4005, "ben", 3, 1, 2],
  ]);
  // The first call has emptied the queue.
  expect(takeMonitorEvents("anna")).toEqual([]);
  vi.useRealTimers();
});
