/*
 * Gathers the fixed values that parts of the media client share and passes on those of
 * neighbouring modules, so that one import reaches them all. Nearly everything is plain data; only
 * the two scope flags, worked out once on loading, and the script folder depend on where the code
 * runs. The bit constants are taken from `MutedFlag`, so their values are set there and not here.
 */
import { MutedFlag, type ValueOf } from "../protocol/index.ts";

export { AUX_STREAM_MSID, CROSS_ROOM_BIT, MAIN_STREAM_MSID } from "../protocol/index.ts";
export { QVMR_ERROR_ASSISTANCE } from "./errors/error-assistance.ts";
export { STORAGE_EXPIRES_TIME } from "./expiring-storage.ts";
export * from "./profiles.ts";
export { LOG_LEVEL, LOG_LEVEL_NAME } from "./reports/log-levels.ts";
export { LOGGER_CMD_TYPE } from "./reports/report-address.ts";
export * from "./settings.ts";
export { innerVersion, setVersion, version } from "./version.ts";

export const IS_WORKLET = "AudioWorkletGlobalScope" in globalThis;
/**
 * Needs the line above to have run first; a worklet never counts as a worker.
 */
export const IS_WORKER = "WorkerGlobalScope" in globalThis && !IS_WORKLET;

/** The folder of the running script. */
export function getScriptDir(): string {
  // Browsers set `currentScript` only while a classic script first runs. In a module or a later
  // callback it is null, and the folder comes out empty, so ask while the script loads and keep
  // the answer.
  const script = globalThis.document?.currentScript as HTMLScriptElement | null | undefined;
  // A worker has no document, but its location is the address of its own script.
  const address = IS_WORKER ? globalThis.location.href : (script?.src ?? "");
  // Keeps the last slash, so "a/b/c.js" gives "a/b/" and a file name can be appended directly.
  // Without a slash the index is -1 and the result is empty.
  return address.slice(0, address.lastIndexOf("/") + 1);
}

export const ENV_NAME = {
  VEXCLOUD: "vexcloud",
  OLD_CLOUD_LADDER: "qvmr",
  WEBRTC: "webrtc",
} as const;

/** How the addresses of socket proxies begin that stand for another environment. */
export const BACKEND_ENV = { OLD_CLOUD_LADDER: "wss://qvmr.", WEBRTC: "wss://webrtc." } as const;

/**
 * The numbers are no ranking by speed: "2g" is 4, while "4g" is 2 and "5g" is 6.
 */
export const NETWORK_TYPE = {
  unknown: 0,
  wifi: 1,
  "4g": 2,
  "3g": 3,
  "2g": 4,
  wired: 5,
  "5g": 6,
} as const;

export const CLASS_NAME = {
  QVMR: "QVMR",
  CLIENT: "Client",
  LOCAL_STREAM: "LocalStream",
  REMOTE_STREAM: "RemoteStream",
  STREAM: "Stream",
} as const;

/** Words that several parts share; where the platform has one, it is the platform's. */
export const NAME = {
  AUDIO: "audio",
  VIDEO: "video",
  AUXILIARY: "auxiliary",
  MAIN: "main",
  BACKUP: "backup",
  BIG: "big",
  SMALL: "small",
  SCREEN: "screen",
  CANVAS: "canvas",
  ENDED: "ended",
  MUTE: "mute",
  UNMUTE: "unmute",
  PAUSE: "pause",
  PLAYING: "playing",
  ERROR: "error",
  RESIZE: "resize",
  LOADEDDATA: "loadeddata",
  LOADEDMETADATA: "loadedmetadata",
  ENTER_PICTURE_IN_PICTURE: "enterpictureinpicture",
  LEAVE_PICTURE_IN_PICTURE: "leavepictureinpicture",
  TRANSCEIVER_DIRECTION_SENDONLY: "sendonly",
  TRANSCEIVER_DIRECTION_RECVONLY: "recvonly",
  FACING_MODE_USER: "user",
  FACING_MODE_ENVIRONMENT: "environment",
  AUDIO_INPUT: "audioinput",
  VIDEO_INPUT: "videoinput",
} as const;

/** What the event logger tells of. */
export const KIBANA_EVENT = {
  GET_USER_MEDIA_RETRY: "getUserMediaRetry",
  LOAD_WORKLET: "loadWorklet",
  PLAYER_ERROR: "playerError",
  ICE_CONNECTION_STATE: "iceConnectionState",
  AUDIO_ENCODE_FAILED_DURING_CALL: "audioEncodeFailedDuringCall",
  VIDEO_ENCODE_FAILED_DURING_CALL: "videoEncodeFailedDuringCall",
  REJOIN: "rejoin",
} as const;

// Times are milliseconds.
export const SYNC_USER_LIST_INTERVAL = 10_000;
export const UPDATE_OFFER_TIMEOUT = 10_000;
export const EXCHANGE_SDP_TIMEOUT = 10_000;
export const PEERCONNECTION_CONNECTING_TIMEOUT = 10_000;
export const SCHEDULE_TIMEOUT = 2000;
export const SIGNAL_PING_TIMEOUT = 18_000;
export const SIGNAL_PING_PONG_INTERVAL = 2000;
export const DATA_FREEZE_TIMING = 500;
export const RENDER_FREEZE_TIMING = 1000;
export const RECOVER_CAPTURE_INTERVAL = 2000;
export const MAX_RTT = 10_000;

/**
 * A count, unlike the times above.
 */
export const PAUSED_RETRY_COUNT = 5;

export const SDP_SEMANTICS_UNIFIED_PLAN = "unified-plan";
export const SDP_SEMANTICS_PLAN_B = "plan-b";
export const NOT_SUPPORTED_H264 = 1028;
/**
 * 0 means publishing and -1 is truthy, so compare with the names rather than testing for truth.
 */
export const LOCAL_STREAM_PUBLISH_STATE = { UNPUBLISH: -1, PUBLISHING: 0, PUBLISHED: 1 } as const;
export const STREAM_TYPE_BIG = NAME.BIG;
export const STREAM_TYPE_SMALL = NAME.SMALL;
export const REMOTE_STREAM_TYPE_MAIN = NAME.MAIN;
export const REMOTE_STREAM_TYPE_AUX = NAME.AUXILIARY;

/**
 * Chromium lists entries with these device IDs beside the real devices; they follow the system's
 * choice, so the hardware behind them can change while the ID stays the same.
 */
export const MICROPHONE_DEFAULT = "default";
export const SPEAKER_DEFAULT = "default";
export const MICROPHONE_COMMUNICATIONS = "communications";
/**
 * `min` and `max` are no capabilities themselves but the keys inside a range, such as that of
 * `width`.
 */
export const CAPABILITIES_KEYS = [
  "width",
  "height",
  "frameRate",
  "facingMode",
  "sampleRate",
  "sampleSize",
  "channelCount",
  "deviceId",
  "min",
  "max",
] as const;

/**
 * The entries have no keys, so a position is all that tells them apart: 0 is a normal leave, 3 a
 * role change. Inserting one in the middle would shift those behind it.
 */
export const PEER_LEAVE_REASON = ["normal leave", "timeout leave", "kick", "role change"] as const;

export const TRANSPORT_DIRECTION = {
  SENDONLY: "sendonly",
  RECVONLY: "recvonly",
  INACTIVE: "inactive",
} as const;

/**
 * Joins the states of two browser properties: `completed` occurs in `iceConnectionState` only, the
 * others are also values of `connectionState`.
 */
export const PEER_CONNECTION_STATE = {
  NEW: "new",
  CONNECTING: "connecting",
  CONNECTED: "connected",
  DISCONNECTED: "disconnected",
  FAILED: "failed",
  CLOSED: "closed",
  COMPLETED: "completed",
} as const;

/**
 * No state that a browser's DTLS transport reports, so it can't be mistaken for one.
 */
export const DTLS_STATE_UNKNOWN = "unknown";

export const Scene = { RTC: "rtc", LIVE: "live" } as const;
/**
 * Shares its name with the object above, so one import serves both as value and as type.
 */
export type Scene = ValueOf<typeof Scene>;

export const VIDEO_STAT_BIT = MutedFlag.VIDEO;
export const SMALL_STAT_BIT = MutedFlag.SMALL;
export const AUX_STAT_BIT = MutedFlag.AUX;
export const AUDIO_STAT_BIT = MutedFlag.AUDIO;
export const VIDEO_MUTE_BIT = MutedFlag.VIDEO_MUTE;
export const AUDIO_MUTE_BIT = MutedFlag.AUDIO_MUTE;
/**
 * Two bits in one mask: `flag & MUTE_ALL_BIT` is non-zero as soon as one of them is set. Whether
 * both are set takes a comparison with the whole mask.
 */
export const MUTE_ALL_BIT = VIDEO_MUTE_BIT | AUDIO_MUTE_BIT;

/**
 * From 1 upwards a higher number is worse, but 0 means not known; set it aside before comparing,
 * or it would pass for better than excellent.
 */
export const QVMR_QUALITY_UNKNOWN = 0;
export const QVMR_QUALITY_EXCELLENT = 1;
export const QVMR_QUALITY_GOOD = 2;
export const QVMR_QUALITY_POOR = 3;
export const QVMR_QUALITY_BAD = 4;
export const QVMR_QUALITY_VERY_BAD = 5;
export const QVMR_QUALITY_DISCONNECTED = 6;
