/*
 * Types what tracks tell their listeners. The map at the end ties each event name to the tuple of
 * arguments that goes with it, and Track hands this map to its state machine, so emitting and
 * listening are checked against the same list.
 */
import type { LocalTrackEvent, RemoteStreamType } from "../base/enums.ts";
import type { ConnectionStateChange } from "../base/internal-events.ts";
import type { StateEvents } from "../base/state-machine.ts";
import type { DeviceRecord } from "./devices.ts";
import type { PlayerStateChange } from "./players/media-player.ts";
import type { Track } from "./track.ts";

/**
 * The size is the one after rotation. It can be 0x0 when data have loaded but no size is known.
 */
export interface FirstVideoFrame {
  width: number;
  height: number;
  streamType: RemoteStreamType;
  /** Empty for the local user. */
  userId: string;
}

export interface VideoSizeChange {
  /**
   * The track's own user, which isn't blanked for a local track as it is in FirstVideoFrame.
   */
  userId: string;
  streamType: RemoteStreamType;
  newWidth: number;
  newHeight: number;
}

export interface LocalPublishStateChange {
  mediaType: "audio" | "video" | "screen";
  state: "stopped" | "starting" | "started";
  prevState: "stopped" | "starting" | "started";
  reason?: "error" | "timeout" | "api-call";
  error?: unknown;
}

export interface DecodeDowngrade {
  state: string;
  reason?: number;
  /**
   * Further fields pass without a declared type, so whoever reads one has to narrow it first.
   */
  [detail: string]: unknown;
}

/** The events of all tracks; those named by `LocalTrackEvent` are those of local ones. */
export interface TrackEvents extends StateEvents {
  "[*]": [previous: string];
  ready: [previous: string];
  publish: [previous: string];
  subscribe: [previous: string];
  "player-state-changed": [change: PlayerStateChange];
  /**
   * Track emits this after the enabled flags have been set, and also when the value is the same as
   * before.
   */
  mute: [track: Track];
  unmute: [track: Track];
  error: [error: unknown];
  "input-media-track-changed": [track: MediaStreamTrack | null, previous: MediaStreamTrack | null];
  "output-media-track-changed": [track: MediaStreamTrack | null];
  "first-video-frame": [frame: FirstVideoFrame];
  "video-size-changed": [change: VideoSizeChange];
  "connection-state-changed": [change: ConnectionStateChange];
  [LocalTrackEvent.DEVICE_AUTO_RECOVERED]: [device: { deviceId: string }];
  [LocalTrackEvent.DEVICE_CHANGED]: [device: DeviceRecord];
  [LocalTrackEvent.ERROR]: [];
  [LocalTrackEvent.PUBLISH_STATE_CHANGED]: [change: LocalPublishStateChange];
  [LocalTrackEvent.DEVICE_RECOVER_FAILED]: [error: unknown];
  [LocalTrackEvent.ENCODE_FAILED]: [track: Track];
  [LocalTrackEvent.TRACK_ENDED]: [];
  render: [picture: unknown];
  "decode-failed": [error?: unknown];
  "decode-downgrade-state-changed": [downgrade: DecodeDowngrade];
  "remote-publish-changed": [isPublished: boolean];
  "audio-frame-with-ntp": [frame: unknown];
}
