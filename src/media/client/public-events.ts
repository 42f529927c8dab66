/*
 * Defines the events that the media client offers: their names as constants, and the type of what
 * listeners receive with each. Many payloads are types of other modules, widened through `OfUser`
 * and `OfStream` with the user and the stream they concern. Inside, a user's second picture is
 * called "auxiliary"; `toPublicStreamType` gives the word that event payloads carry. Apart from
 * that function and the constants there are just types here, which vanish at run time.
 */
import type { RemoteStreamType } from "../base/enums.ts";
import type { RtcError } from "../base/errors/public-error.ts";
import type { ConnectionStateChange } from "../base/internal-events.ts";
import type { NetworkQualityEvent } from "../quality/network-quality.ts";
import type { AudioVolumeItem } from "../room/audio-volumes.ts";
import type { CustomMessage } from "../room/custom-messages.ts";
import type { SeiMessage } from "../room/transport/encoded-frames.ts";
import type { PcmFrame } from "../track/audio/pcm-tap.ts";
import type { DeviceRecord } from "../track/devices.ts";
import type { PlayerStateChange } from "../track/players/media-player.ts";
import type { DecodeDowngrade, LocalPublishStateChange } from "../track/track-events.ts";
import type { PublicStreamType } from "./call-options.ts";
import type { PermissionStates } from "./permissions.ts";
import type { StatisticsReport } from "./statistics-report.ts";

/** What callers of the media client can listen to. */
export const PublicEvent = {
  ERROR: "error",
  AUTOPLAY_FAILED: "autoplay-failed",
  KICKED_OUT: "kicked-out",
  REMOTE_USER_ENTER: "remote-user-enter",
  REMOTE_USER_EXIT: "remote-user-exit",
  REMOTE_AUDIO_AVAILABLE: "remote-audio-available",
  REMOTE_AUDIO_UNAVAILABLE: "remote-audio-unavailable",
  REMOTE_VIDEO_AVAILABLE: "remote-video-available",
  REMOTE_VIDEO_UNAVAILABLE: "remote-video-unavailable",
  AUDIO_VOLUME: "audio-volume",
  AUDIO_FRAME: "audio-frame",
  NETWORK_QUALITY: "network-quality",
  CONNECTION_STATE_CHANGED: "connection-state-changed",
  AUDIO_PLAY_STATE_CHANGED: "audio-play-state-changed",
  VIDEO_PLAY_STATE_CHANGED: "video-play-state-changed",
  SCREEN_SHARE_STOPPED: "screen-share-stopped",
  DEVICE_CHANGED: "device-changed",
  PUBLISH_STATE_CHANGED: "publish-state-changed",
  TRACK: "track",
  STATISTICS: "statistics",
  SEI_MESSAGE: "sei-message",
  CUSTOM_MESSAGE: "custom-message",
  VIDEO_DECODE_DOWNGRADE_STATE_CHANGED: "video-decode-downgrade-state-changed",
  LAYER_DATA: "layerData",
  FIRST_VIDEO_FRAME: "first-video-frame",
  PERMISSION_STATE_CHANGE: "permission-state-change",
  VIDEO_SIZE_CHANGED: "video-size-changed",
  SOUND_ALONE_CHANGED: "sound-alone-changed",
} as const;

/** Everywhere the empty user ID is the own one. */
interface OfUser {
  userId: string;
}

/**
 * A user can have a main and a sub picture, so an event about one of them needs both fields to
 * tell which is meant.
 */
interface OfStream extends OfUser {
  streamType: PublicStreamType;
}

/**
 * One event covers the three kinds of device, so `type` and `action` have to be read together:
 * "speaker" with "active" means that another loudspeaker is used from now on.
 */
export interface DeviceChange {
  type: "camera" | "microphone" | "speaker";
  /** "active" is the device that is used from now on. */
  action: "add" | "remove" | "active";
  device: DeviceRecord;
}

/**
 * Keyed by the strings in `PublicEvent`; the value is the tuple of arguments a listener gets,
 * empty for "screen-share-stopped". Nothing here checks one list against the other, so a new event
 * has to be added to both.
 */
export interface ClientEvents {
  error: [error: RtcError];
  /** `resume` plays after all, once the user has touched the page. */
  "autoplay-failed": [event: OfUser & { mediaType: string; resume: () => Promise<void> }];
  "kicked-out": [event: { reason: string }];
  "remote-user-enter": [event: OfUser];
  "remote-user-exit": [event: OfUser];
  "remote-audio-available": [event: OfUser];
  "remote-audio-unavailable": [event: OfUser];
  "remote-video-available": [event: OfStream];
  "remote-video-unavailable": [event: OfStream];
  "audio-volume": [event: { result: AudioVolumeItem[] }];
  "audio-frame": [frame: PcmFrame];
  "network-quality": [quality: NetworkQualityEvent & { unreachableUsers: readonly string[] }];
  "connection-state-changed": [change: ConnectionStateChange];
  "audio-play-state-changed": [change: PlayerStateChange & OfUser];
  "video-play-state-changed": [change: PlayerStateChange & OfStream];
  "screen-share-stopped": [];
  "device-changed": [change: DeviceChange];
  "publish-state-changed": [change: LocalPublishStateChange & { error?: RtcError }];
  /** `track` is what is played or sent, `sourceTrack` what it is made of. */
  track: [event: OfStream & { track: MediaStreamTrack; sourceTrack: MediaStreamTrack | null }];
  statistics: [report: StatisticsReport];
  "sei-message": [message: SeiMessage];
  "custom-message": [message: CustomMessage];
  "video-decode-downgrade-state-changed": [downgrade: DecodeDowngrade & OfStream];
  /**
   * Typed as unknown: a listener has to check the shape before it uses the data. The name differs
   * in style from the others and must be written exactly so.
   */
  layerData: [data: unknown];
  "first-video-frame": [frame: OfStream & { width: number; height: number }];
  "permission-state-change": [states: PermissionStates];
  "video-size-changed": [change: OfStream & { newWidth: number; newHeight: number }];
  /** The service has no room for pictures of this client and for this client, or has it again. */
  "sound-alone-changed": [event: { isSoundAlone: boolean }];
}

/** Callers say "sub" for what is "auxiliary" inside. */
export function toPublicStreamType(streamType: RemoteStreamType | string): PublicStreamType {
  // Whatever isn't "auxiliary" becomes "main". That holds for "sub" as well, so a value that was
  // already translated must not be passed in again.
  return streamType === "auxiliary" ? "sub" : "main";
}
