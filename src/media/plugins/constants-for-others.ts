/*
 * Gathers words, numbers and flags under fixed names. Some are taken from the settings, the log
 * levels or the protocol's flags and follow these when they change; others are written out here
 * and have to be kept in step by hand. The constants are worked out once, when the module loads,
 * whereas getScriptDir and getRetryCount look afresh at each call.
 */
import { LOG_LEVEL } from "../base/reports/log-levels.ts";
import { BASE_DOC_URL, BASE_HOST } from "../base/settings.ts";
import { MutedFlag } from "../protocol/index.ts";
import { ownConnectionRule } from "../room/connection-rules.ts";

/*
 * Only plug-ins that others wrote read these constants. The client goes by none of them: what it
 * waits for, counts and calls things stands beside the code that does so.
 */

export const IS_WORKLET = "AudioWorkletGlobalScope" in globalThis;
/**
 * Worklets are excluded, so at most one of the two flags is true. On the page itself both are
 * false.
 */
export const IS_WORKER = "WorkerGlobalScope" in globalThis && !IS_WORKLET;

/** The folder of the running script. */
export function getScriptDir(): string {
  // The browser sets currentScript just while a classic script first runs. In a callback or a
  // module it is null, and the result is then an empty string.
  const script = globalThis.document?.currentScript as HTMLScriptElement | null | undefined;
  const address = IS_WORKER ? globalThis.location.href : (script?.src ?? "");
  // Keeps the last slash: "a/b/c.js" gives "a/b/". Without any slash, lastIndexOf gives -1, the
  // slice ends at 0 and nothing is left.
  return address.slice(0, address.lastIndexOf("/") + 1);
}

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

export const UPDATE_OFFER_TIMEOUT = 10_000;
export const SCHEDULE_TIMEOUT = 2000;
export const SIGNAL_PING_TIMEOUT = 18_000;
export const SIGNAL_PING_PONG_INTERVAL = 2000;
export const DATA_FREEZE_TIMING = 500;
export const RENDER_FREEZE_TIMING = 1000;
/**
 * The statistics report cuts off at its own LONGEST_RTT_MS, so a change here doesn't move that
 * limit.
 */
export const MAX_RTT = 10_000;

export const SDP_SEMANTICS_PLAN_B = "plan-b";
export const NOT_SUPPORTED_H264 = 1028;
/**
 * PUBLISHING is 0 and UNPUBLISH is -1, so a plain truth test would mislead; compare with the
 * names.
 */
export const LOCAL_STREAM_PUBLISH_STATE = { UNPUBLISH: -1, PUBLISHING: 0, PUBLISHED: 1 } as const;
export const STREAM_TYPE_BIG = NAME.BIG;
export const STREAM_TYPE_SMALL = NAME.SMALL;
export const REMOTE_STREAM_TYPE_MAIN = NAME.MAIN;
export const REMOTE_STREAM_TYPE_AUX = NAME.AUXILIARY;

export const SPEAKER_DEFAULT = "default";
export const MICROPHONE_COMMUNICATIONS = "communications";

/**
 * The platform's "sendrecv" has no entry here.
 */
export const TRANSPORT_DIRECTION = {
  SENDONLY: "sendonly",
  RECVONLY: "recvonly",
  INACTIVE: "inactive",
} as const;

/**
 * "completed" is a state of the ICE connection; the platform's connectionState has the other six.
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

export const DTLS_STATE_UNKNOWN = "unknown";

export const VIDEO_STAT_BIT = MutedFlag.VIDEO;
export const SMALL_STAT_BIT = MutedFlag.SMALL;
export const AUX_STAT_BIT = MutedFlag.AUX;
export const AUDIO_STAT_BIT = MutedFlag.AUDIO;
export const VIDEO_MUTE_BIT = MutedFlag.VIDEO_MUTE;
export const AUDIO_MUTE_BIT = MutedFlag.AUDIO_MUTE;
/**
 * Both mute bits in one mask: an & with it is non-zero if either is set, and equals the mask if
 * both are.
 */
export const MUTE_ALL_BIT = VIDEO_MUTE_BIT | AUDIO_MUTE_BIT;

/**
 * From 1 to 5 a higher number is worse. 0 stands outside that order, so code that looks for the
 * lowest value has to leave it out first.
 */
export const QVMR_QUALITY_UNKNOWN = 0;
export const QVMR_QUALITY_EXCELLENT = 1;
export const QVMR_QUALITY_GOOD = 2;
export const QVMR_QUALITY_POOR = 3;
export const QVMR_QUALITY_BAD = 4;
export const QVMR_QUALITY_VERY_BAD = 5;
export const QVMR_QUALITY_DISCONNECTED = 6;

export const LOG_LEVEL_NAME = Object.keys(LOG_LEVEL);

/**
 * Both names stand for the same host, so going from one to the other changes nothing.
 */
export const SECOND_HOST = BASE_HOST;
export const THIRD_HOST = BASE_HOST;
/**
 * Adds its own slash, so BASE_DOC_URL is expected to end without one.
 */
export const DOC_URL = `${BASE_DOC_URL}/zh-cn/`;
/**
 * The fallback is for environments that have no location object.
 */
export const CLOUD_CONSOLE_URL = globalThis.location?.origin ?? "http://localhost";

/**
 * No count of attempts ever reaches this, so a loop bound by it alone doesn't end.
 */
export const SIGNAL_RECONNECTION_COUNT = Infinity;
/**
 * A function, so that a later change to the rule's attempts is seen; a constant would keep the
 * value from loading time.
 */
export const getRetryCount = (): number => ownConnectionRule.attempts;
