/** Plug-ins get all of these tables (`plugins/plugin-services.ts`), also those that nothing here uses. */

import type { ValueOf } from "../protocol/index.ts";

export {
  BannedReason,
  MutedFlag,
  SceneNumber,
  UserRoleNumber,
  VideoCodec,
} from "../protocol/index.ts";
export { SubscribeMediaType } from "./subscribe-media-type.ts";

/**
 * These strings are what listeners subscribe by, so changing one breaks whoever wrote the literal.
 * `PEER_JOIN`, `PEER_LEAVE`, `NETWORK_QUALITY`, `AUDIO_VOLUME`, `SEI_MESSAGE` and `ERROR` have the
 * same strings in `ClientEvent`. `LAYER_DATA` is in camel case, unlike its neighbours, so a string
 * can't be derived from its key.
 */
export const RoomEvent = {
  PEER_JOIN: "peer-join",
  PEER_LEAVE: "peer-leave",
  SIGNAL_CONNECTION_STATE_CHANGED: "signal-connection-state-changed",
  MEDIA_CONNECTION_STATE_CHANGED: "media-connection-state-changed",
  BANNED: "banned",
  NETWORK_QUALITY: "network-quality",
  AUDIO_VOLUME: "audio-volume",
  SEI_MESSAGE: "sei-message",
  ERROR: "error",
  REMOTE_PUBLISH_STATE_CHANGED: "remote-publish-state-changed",
  REMOTE_PUBLISHED: "remote-published",
  REMOTE_UNPUBLISHED: "remote-unpublished",
  FIREWALL_RESTRICTION: "firewall-restriction",
  HEARTBEAT_REPORT: "heartbeat-report",
  CUSTOM_MESSAGE: "custom-message",
  LAYER_DATA: "layerData",
  FIRST_VIDEO_FRAME: "first-video-frame",
  DUMP: "dump",
  AUDIO_FRAME: "audio-frame",
  SUBSCRIBE_SMALL_VIDEO_CHANGED: "subscribe-small-video-changed",
  LOCAL_PUBLISH_FLAG_CHANGED: "local-publish-flag-changed",
  NTP_TIME_UPDATED: "ntp-time-updated",
} as const;

/**
 * A ban is "client-banned" here but "banned" in `RoomEvent`. An event passed on from one table to
 * the other therefore has to be mapped by key, not by its string.
 */
export const ClientEvent = {
  STREAM_ADDED: "stream-added",
  STREAM_REMOVED: "stream-removed",
  STREAM_UPDATED: "stream-updated",
  STREAM_SUBSCRIBED: "stream-subscribed",
  CONNECTION_STATE_CHANGED: "connection-state-changed",
  PEER_JOIN: "peer-join",
  PEER_LEAVE: "peer-leave",
  MUTE_AUDIO: "mute-audio",
  MUTE_VIDEO: "mute-video",
  UNMUTE_AUDIO: "unmute-audio",
  UNMUTE_VIDEO: "unmute-video",
  CLIENT_BANNED: "client-banned",
  NETWORK_QUALITY: "network-quality",
  AUDIO_VOLUME: "audio-volume",
  SEI_MESSAGE: "sei-message",
  ERROR: "error",
} as const;

/**
 * `STATE_CHANGED` and `CONNECTION_STATE_CHANGED` are two separate events: a listener on one
 * doesn't hear the other. The second shares its string with `ClientEvent` and `StreamEvent`.
 */
export const ConnectionEvent = {
  TRACK_ADDED: "track-added",
  TRACK_UPDATED: "track-updated",
  TRACK_SUBSCRIBED: "track-subscribed",
  STREAM_ADDED: "stream-added",
  STREAM_REMOVED: "stream-removed",
  STREAM_UPDATED: "stream-updated",
  STREAM_PUBLISHED: "stream-published",
  STREAM_SUBSCRIBED: "stream-subscribed",
  STREAM_UNSUBSCRIBED: "stream-unsubscribed",
  STATE_CHANGED: "state-changed",
  ERROR: "error",
  CONNECTION_STATE_CHANGED: "connection-state-changed",
  FIREWALL_RESTRICTION: "firewall-restriction",
  SEI_MESSAGE: "sei-message",
  CLOSED: "closed",
} as const;

/**
 * `DEVICE_AUTO_RECOVERED` and `ERROR` are words here but "1" and "3" in `LocalTrackEvent`, so the
 * two tables can't stand in for each other.
 */
export const StreamEvent = {
  PLAYER_STATE_CHANGED: "player-state-changed",
  SCREEN_SHARING_STOPPED: "screen-sharing-stopped",
  CONNECTION_STATE_CHANGED: "connection-state-changed",
  DEVICE_AUTO_RECOVERED: "device-auto-recovered",
  ERROR: "error",
} as const;

export const TrackEvent = {
  PLAYER_STATE_CHANGED: "player-state-changed",
  MUTE: "mute",
  UNMUTE: "unmute",
  ERROR: "error",
  INPUT_MEDIA_TRACK_CHANGED: "input-media-track-changed",
  OUTPUT_MEDIA_TRACK_CHANGED: "output-media-track-changed",
  FIRST_VIDEO_FRAME: "first-video-frame",
  VIDEO_SIZE_CHANGED: "video-size-changed",
} as const;

export const RemoteTrackEvent = {
  DECODE_FAILED: "decode-failed",
  DECODE_DOWNGRADE_STATE_CHANGED: "decode-downgrade-state-changed",
  REMOTE_PUBLISH_CHANGED: "remote-publish-changed",
  AUDIO_FRAME_WITH_NTP: "audio-frame-with-ntp",
} as const;

/**
 * The digits are unique only within this table. "3" is `ERROR` here but `PUBLISHER_ADDED` in
 * `UserManagerEvent`, and "1" also stands for `BAD_HEALTH` in `HealthDetectorEvent`. Events of two
 * such tables must not share one emitter, or a listener would get the wrong ones.
 */
export const LocalTrackEvent = {
  DEVICE_AUTO_RECOVERED: "1",
  DEVICE_CHANGED: "2",
  ERROR: "3",
  PUBLISH_STATE_CHANGED: "4",
  DEVICE_RECOVER_FAILED: "5",
  ENCODE_FAILED: "6",
  TRACK_ENDED: "7",
  RENDER: "render",
} as const;

/** What the service's two lists tell: who is in the room, and who publishes. */
export const UserManagerEvent = {
  USER_ADDED: "1",
  USER_REMOVED: "2",
  PUBLISHER_ADDED: "3",
  PUBLISHER_REMOVED: "5",
  PUBLISH_STATE_CHANGED: "6",
  SELF_LISTED: "7",
} as const;

/**
 * The event is the string "0", which is truthy, not the number 0.
 */
export const NetworkQualityMonitorEvent = { NETWORK_QUALITY: "0" } as const;

/** The hardware encoder sends bad pictures. */
export const HealthDetectorEvent = { BAD_HEALTH: "1" } as const;

export const FrameWorkType = { WEBRTC: 30, WASM: 37 } as const;

/**
 * The role as a word. `UserRoleNumber`, exported above from the protocol, is a separate table, so
 * the two must not be compared directly.
 */
export const UserRole = { ANCHOR: "anchor", AUDIENCE: "audience" } as const;
/**
 * The type shares its name with the table, so one import brings both the values and the type.
 */
export type UserRole = ValueOf<typeof UserRole>;

/**
 * 0 is a real reason, the normal exit, so test for `undefined` rather than for truthiness. The
 * numbers run on across both prefixes: exits take 0 to 3 and kicks 4 to 8.
 */
export const LeaveReason = {
  USER_EXIT_REASON_QX_USER_EXIT_NORMAL: 0,
  USER_EXIT_REASON_QX_USER_EXIT_TIMEOUT: 1,
  USER_EXIT_REASON_QX_USER_EXIT_KICKED: 2,
  USER_EXIT_REASON_QX_USER_EXIT_CHANGED: 3,
  USER_KICK_OUT_CODE_BUSINESS_USER: 4,
  USER_KICK_OUT_CODE_BUSINESS_ROOM: 5,
  USER_KICK_OUT_CODE_SERVER_USER: 6,
  USER_KICK_OUT_CODE_SERVER_ROOM: 7,
  USER_KICK_SESS_EXSIT: 8,
} as const;

/**
 * Phrases, not codes, worded to end a sentence. As the `reason` of the `CONNECTION_ABORTED` text,
 * `REMOTE_LEAVE` reads "connection aborted due to: remote user exitRoom".
 */
export const CONNECTION_CLOSED_REASON = {
  REMOTE_LEAVE: "remote user exitRoom",
  REMOTE_UNPUBLISH: "remote user unpublished",
  LOCAL_LEAVE: "you exitRoom",
  LOCAL_UNPUBLISH: "you unpublished",
  LOCAL_UNSUBSCRIBE: "you unsubscribed",
  SWITCH_ROLE: "you switch role to audience",
} as const;

/** Bits: a track is one of them, a set of tracks their sum. */
export const MediaType = { NULL: 0, AUDIO: 1, AUX_VIDEO: 2, BIG_VIDEO: 4, SMALL_VIDEO: 8 } as const;

/**
 * Keyed by single `MediaType` bits. A sum has no label: audio with big video is 1 + 4 = 5, which
 * finds nothing, so split a set into its bits first. `SMALL_VIDEO`, 8, has no entry either.
 */
export const MediaTypeLabel = { 1: "audio", 2: "auxVideo", 4: "video" } as const;

export const StreamType = { Big: "big", Small: "small" } as const;

/**
 * The auxiliary stream is "auxiliary" here, while `TRACK_KIND` and `MediaTypeLabel` call the track
 * "auxVideo". Comparing across these tables never matches.
 */
export const RemoteStreamType = { Main: "main", Aux: "auxiliary" } as const;
export type RemoteStreamType = ValueOf<typeof RemoteStreamType>;

/**
 * The values equal the labels in `MediaTypeLabel`. "audio" and "video" are also the kinds that a
 * browser's `MediaStreamTrack` reports; "auxVideo" is not, so it can't be read from a track's own
 * `kind`.
 */
export const TRACK_KIND = { AUDIO: "audio", VIDEO: "video", AUXILIARY: "auxVideo" } as const;

export const TRACK_ACTION = { ADD: "add", REMOVE: "remove" } as const;

/** Stream types of the heartbeat report. */
export const MULTI_VIDEO_DATA_TYPE = {
  MULTI_DATA_AUDIO: 1,
  MULTI_DATA_BIG_IMG: 2,
  MULTI_DATA_SMALL_IMG: 3,
  MULTI_DATA_AUX_IMG: 7,
  MULTI_DATA_TYPE_BUTT: 12,
} as const;

export const AudioType = { opus: 111 } as const;

export const VideoType = { h264: 100, vp8: 101 } as const;

export const CodecType = {
  WebRTC: "webrtc",
  WebCodecs: "webcodecs",
  WebAssembly: "webassembly",
} as const;

/**
 * "detail", "motion" and "text" are the hints that browsers know for the `contentHint` of a video
 * track, so their spelling is fixed by the platform.
 */
export const VideoContentHint = {
  NONE: "",
  DETAIL: "detail",
  MOTION: "motion",
  TEXT: "text",
} as const;
export type VideoContentHint = ValueOf<typeof VideoContentHint>;

/**
 * Both words are values of the platform's `facingMode` constraint and have to keep this spelling
 * to work in a capture request.
 */
export const FacingMode = { user: "user", environment: "environment" } as const;
export type FacingMode = ValueOf<typeof FacingMode>;

/**
 * `deviceTypeOfFunction` in the error texts returns these same two words, and also "screen share",
 * which has no entry here.
 */
export const DeviceType = { CAMERA: "camera", MICROPHONE: "microphone" } as const;

/**
 * The values combine as bits: 1 | 2 is 3, so `BOTH & CAMERA` is non-zero. A further entry would
 * have to be 4 to keep that true.
 */
export const CheckPermissionType = { NONE: 0, MICROPHONE: 1, CAMERA: 2, BOTH: 3 } as const;
export type CheckPermissionType = ValueOf<typeof CheckPermissionType>;

export const AlphaStitchingType = { none: 0, horizontal: 1, vertical: 2 } as const;
export type AlphaStitchingType = ValueOf<typeof AlphaStitchingType>;

/**
 * Here the type, `SmallMode`, has a name other than the table's, so each needs its own import.
 */
export const SMALL_MODE = { CANVAS: "canvas", API: "api" } as const;
export type SmallMode = ValueOf<typeof SMALL_MODE>;

/**
 * `AUTO_ALL` is `AUTO_AUDIO` and `AUTO_VIDEO` together: 1 | 2 = 3. `MANUAL` is 0 and so falsy; a
 * default set with `||` would override it.
 */
export const ReceiveMode = { MANUAL: 0, AUTO_AUDIO: 1, AUTO_VIDEO: 2, AUTO_ALL: 3 } as const;

export const DenoiserMode = { NORMAL: 0, FAR_FIELD_REDUCTION: 1 } as const;

/**
 * `typeof` never gives "array": for `[]` it gives "object". A bare `typeof` test thus misses
 * `Array` and lets arrays and null pass as `Object`.
 */
export const BASIC_TYPE = {
  String: "string",
  Number: "number",
  Boolean: "boolean",
  Array: "array",
  Object: "object",
} as const;

/**
 * `RECONNECTED` is a value of its own, so a test for `CONNECTED` alone doesn't match it.
 */
export const ConnectionState = {
  CONNECTED: "CONNECTED",
  DISCONNECTED: "DISCONNECTED",
  CONNECTING: "CONNECTING",
  RECONNECTED: "RECONNECTED",
  RECONNECTING: "RECONNECTING",
} as const;
export type ConnectionState = ValueOf<typeof ConnectionState>;

export const PlayerState = { PAUSED: "PAUSED", PLAYING: "PLAYING", STOPPED: "STOPPED" } as const;
export type PlayerState = ValueOf<typeof PlayerState>;

/**
 * From 1 to 6 a higher number means a worse network. `UNKNOWN` is 0 and would rank better than
 * `EXCELLENT`, so leave it out before comparing or averaging.
 */
export const NetworkQualityValue = {
  UNKNOWN: 0,
  EXCELLENT: 1,
  GOOD: 2,
  POOR: 3,
  BAD: 4,
  VERY_BAD: 5,
  DISCONNECTED: 6,
} as const;
export type NetworkQualityValue = ValueOf<typeof NetworkQualityValue>;

export const VideoDecoderDowngradeState = {
  INITIALIZED: "INITIALIZED",
  STARTING: "STARTING",
  STARTED: "STARTED",
  FAILED: "FAILED",
} as const;
export type VideoDecoderDowngradeState = ValueOf<typeof VideoDecoderDowngradeState>;
/**
 * The same object under a second name, so a change to the video table changes this one too. No
 * type of this name is declared.
 */
export const AudioDecoderDowngradeState = VideoDecoderDowngradeState;

/** Where a frame processor stands: outgoing frames pass from the highest number down, incoming ones up. */
export const VideoCodecPipelineType = {
  ENCRYPT_AND_DECRYPT: 0,
  DUMP: 1,
  SEI: 2,
  ENCODE_AND_DECODE: 3,
} as const;

/**
 * The numbers differ from the video table between the two ends: `DUMP` is 2 here and 1 there. A
 * position must come from the table of its own medium.
 */
export const AudioCodecPipelineType = {
  ENCRYPT_AND_DECRYPT: 0,
  NTP_TO_AUDIO_FRAME: 1,
  DUMP: 2,
  ENCODE_AND_DECODE: 3,
} as const;

/**
 * 0 means no failure. The WebCodecs codes 2 to 5 and the WASM codes 6 to 9 run in parallel for
 * init, decoder error and muted track, each 4 apart: `WEBCODEC_DECODER_ERROR` is 4 and
 * `WASM_DECODER_ERROR` is 8.
 */
export const DECODE_FAILED_ERROR_CODE = {
  SUCCESS: 0,
  FAILED: 1,
  WEBCODEC_INIT: 2,
  WEBCODEC_CONFIG_NOT_SUPPORT: 3,
  WEBCODEC_DECODER_ERROR: 4,
  WEBCODEC_TRACK_MUTE: 5,
  WASM_INIT: 6,
  WASM_WEBGL_UNAVALIABLE: 7,
  WASM_DECODER_ERROR: 8,
  WASM_TRACK_MUTE: 9,
  TEST: 10,
  RENDER_2D_ERROR: 11,
} as const;

export const VideoPlayerMode = {
  ELEMENT: 0,
  CANVAS_FROM_ELEMENT: 1,
  CANVAS_WITHOUT_ELEMENT: 2,
} as const;

export const AudioPlayerMode = { ELEMENT: 0, CONTEXT: 1 } as const;

export const TIMER_TYPE = {
  INTERVAL: "interval",
  TIMEOUT: "timeout",
  RAF: "raf",
  RIC: "ric",
  INTERVAL_IN_WORKER: "intervalInWorker",
} as const;

export const AUDIO_LEVEL_SCALE = 100_000_000;

/** What the heartbeat tells the service of a call's key moments. */
export const MonitorEventId = {
  PUBLISH_VIDEO: 32768,
  PUBLISH_AUDIO: 32769,
  UNPUBLISH_VIDEO: 32770,
  UNPUBLISH_AUDIO: 32771,
  MUTE_AUDIO: 32772,
  MUTE_VIDEO: 32773,
  UNMUTE_AUDIO: 32774,
  UNMUTE_VIDEO: 32775,
  SUBSCRIBE_VIDEO: 32776,
  SUBSCRIBE_AUDIO: 32777,
  UNSUBSCRIBE_VIDEO: 32778,
  UNSUBSCRIBE_AUDIO: 32779,
  SWITCH_CAMERA: 32780,
  SWITCH_MICROPHONE: 32781,
  REPLACE_VIDEO: 32782,
  REPLACE_AUDIO: 32783,
  MUTE_REMOTE_VIDEO: 32784,
  MUTE_REMOTE_AUDIO: 32785,
  UNMUTE_REMOTE_VIDEO: 32786,
  UNMUTE_REMOTE_AUDIO: 32787,
  JOIN: 32788,
  LEAVE: 32789,
  SIGNAL_DISCONNECTED: 32790,
  SIGNAL_CONNECTED: 32791,
  TRANSPORT_UPLINK_CONNECTED: 32792,
  TRANSPORT_DOWNLINK_CONNECTED: 32793,
  /** So spelled: readers of the reports know it by this name. */
  SIGNAl_RECONNECTING: 32794,
  SIGNAL_RECONNECT_SUCCESS: 32795,
  SIGNAL_RECONNECT_FAIL: 32796,
  TRANSPORT_UPLINK_RECONNECTING: 32797,
  TRANSPORT_UPLINK_RECONNECT_SUCCESS: 32798,
  TRANSPORT_UPLINK_RECONNECT_FAIL: 32799,
  TRANSPORT_DOWNLINK_RECONNECTING: 32800,
  TRANSPORT_DOWNLINK_RECONNECT_SUCCESS: 32801,
  TRANSPORT_DOWNLINK_RECONNECT_FAIL: 32802,
  SUBSCRIBE_SMALL_VIDEO: 32803,
  UNSUBSCRIBE_SMALL_VIDEO: 32804,
  PUBLISH_AUX: 32805,
  UNPUBLISH_AUX: 32806,
  DEVICE_CAPTURE: 2003,
  VIDEO_ENCODER: 4004,
  VIDEO_DECODER: 4005,
} as const;
/**
 * Follows the table, so a new entry widens the type by itself. Don't compute one id from another:
 * publishing audio is one above video (32769, 32768), but muting audio is one below (32772,
 * 32773).
 */
export type MonitorEventId = ValueOf<typeof MonitorEventId>;
