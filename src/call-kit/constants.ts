/*
 * Holds the values that the parts of the call kit share, and the types drawn from them. A table
 * that also serves as a type is exported twice under one name, as an object and as the union of
 * its values, so a new entry widens the type by itself. Error codes lead on to text keys through
 * errorTexts, and the language tables turn those into words. Importing a value from here also
 * loads the call engine, which supplies most of the error codes; chat-link.ts therefore takes only
 * types.
 */
import { CallEngineErrorCode } from "#call-engine";
import type { ServiceErrorCode } from "#chat-engine";

import type { TextKey } from "./languages/text-lookup.ts";

/**
 * chat-link.ts writes AUDIO and VIDEO as bare 1 and 2, checked only for being members of this
 * type. Swapping the two here would still compile, yet change what its buttons start.
 */
export const CallMediaType = { UNKNOWN: 0, AUDIO: 1, VIDEO: 2 } as const;
export type CallMediaType = ValueOf<typeof CallMediaType>;

export const CallRole = { UNKNOWN: "unknown", CALLEE: "callee", CALLER: "caller" } as const;
export type CallRole = ValueOf<typeof CallRole>;

/**
 * Coarser than CallStatusName, whose eight values also tell one-to-one from group calls and audio
 * from video. "calling" here is not one of the names there.
 */
export const CallStatus = { IDLE: "idle", CALLING: "calling", CONNECTED: "connected" } as const;
export type CallStatus = ValueOf<typeof CallStatus>;

/** What the host's `statusChanged` is told. */
export const CallStatusName = {
  IDLE: "idle",
  BE_INVITED: "be-invited",
  DIALING_C2C: "dialing-c2c",
  DIALING_GROUP: "dialing-group",
  CALLING_C2C_AUDIO: "calling-c2c-audio",
  CALLING_C2C_VIDEO: "calling-c2c-video",
  CALLING_GROUP_AUDIO: "calling-group-audio",
  CALLING_GROUP_VIDEO: "calling-group-video",
} as const;
export type CallStatusName = ValueOf<typeof CallStatusName>;

/**
 * The words are those of CSS object-fit, where contain shows the whole picture, cover crops it to
 * fill the box and fill stretches it.
 */
export const CallVideoDisplayMode = { CONTAIN: "contain", COVER: "cover", FILL: "fill" } as const;
export type CallVideoDisplayMode = ValueOf<typeof CallVideoDisplayMode>;

export const CallVideoResolution = {
  RESOLUTION_480P: "480p",
  RESOLUTION_720P: "720p",
  RESOLUTION_1080P: "1080p",
} as const;
export type CallVideoResolution = ValueOf<typeof CallVideoResolution>;

/**
 * The spellings are uneven: "zh-cn" in lower case with a hyphen, "ja_JP" with an underscore. A
 * browser's language must pass through preferredLanguage first, which turns "ja-JP" into "ja_JP".
 */
export const CallKitLanguage = { EN: "en", "ZH-CN": "zh-cn", JA_JP: "ja_JP" } as const;
export type CallKitLanguage = ValueOf<typeof CallKitLanguage>;

/**
 * useDeviceSwitch has one case for each kind and no default, so a new kind needs a case there too.
 */
export const CallDeviceType = {
  MICROPHONE: "microphone",
  CAMERA: "camera",
  SPEAKER: "speaker",
} as const;
export type CallDeviceType = ValueOf<typeof CallDeviceType>;

/**
 * FRONT is 0 and thus falsy, so compare with the constant instead of testing for truth.
 */
export const CallCameraPosition = { FRONT: 0, BACK: 1 } as const;
export type CallCameraPosition = ValueOf<typeof CallCameraPosition>;

export const CallFeatureButton = {
  Camera: "camera",
  Microphone: "microphone",
  SwitchCamera: "switchCamera",
  InviteUser: "inviteUser",
} as const;
export type CallFeatureButton = ValueOf<typeof CallFeatureButton>;

export const CallButtonState = { Open: "open", Close: "close" } as const;
export type CallButtonState = ValueOf<typeof CallButtonState>;

/** Whose picture is the large one between two. */
export const CallLayoutMode = { LocalInLargeView: "local", RemoteInLargeView: "remote" } as const;
export type CallLayoutMode = ValueOf<typeof CallLayoutMode>;

export const CallLogLevel = { NORMAL: 0, RELEASE: 1, WARNING: 2, ERROR: 3, NONE: 4 } as const;
export type CallLogLevel = ValueOf<typeof CallLogLevel>;

/** How the call kit was started: by itself, or together with the chat. */
export const CallKitComponent = { QEP_CALL_KIT: 14, KOV_CALL_KIT: 15 } as const;
export type CallKitComponent = ValueOf<typeof CallKitComponent>;

export const CallRoomIdType = { UNKNOWN: 0, NUMBER_ROOM_ID: 1, STRING_ROOM_ID: 2 } as const;
export type CallRoomIdType = ValueOf<typeof CallRoomIdType>;

/** The failures of the call engine that the user is told of. */
export const CallKitErrorCode = {
  SWITCH_TO_AUDIO_CALL_FAILED: CallEngineErrorCode.FAILURE_SWITCH_TO_AUDIO,
  SWITCH_TO_VIDEO_CALL_FAILED: CallEngineErrorCode.FAILURE_SWITCH_TO_VIDEO,
  MICROPHONE_UNAVAILABLE: CallEngineErrorCode.NOT_MICROPHONE_LIST,
  CAMERA_UNAVAILABLE: CallEngineErrorCode.NOT_CAMERA_LIST,
  BAN_DEVICE: 60005,
  NOT_SUPPORTED_WEBRTC: CallEngineErrorCode.NOT_SUPPORT,
  ERROR_BLACKLIST: CallEngineErrorCode.ERROR_BLACKLIST,
  INSECURE_PAGE: CallEngineErrorCode.ERROR_HTTP,
  NO_NETWORK: CallEngineErrorCode.NO_NETWORK,
  SENDER_MUTED: 10017 satisfies typeof ServiceErrorCode.SENDER_MUTED,
  NOT_FRIENDS: 120001 satisfies typeof ServiceErrorCode.NOT_FRIENDS,
} as const;

/**
 * Takes any number, so a code can be looked up without a check first; one that isn't listed gives
 * undefined. Two codes may share a text, as ERROR_BLACKLIST and NOT_FRIENDS do. A new entry in
 * CallKitErrorCode needs a line here, and its text in all three languages, or the test of the text
 * lookup fails.
 */
export const errorTexts: ReadonlyMap<number, TextKey> = new Map<number, TextKey>([
  [CallKitErrorCode.SWITCH_TO_AUDIO_CALL_FAILED, "switchToAudioCall-call-failed"],
  [CallKitErrorCode.SWITCH_TO_VIDEO_CALL_FAILED, "switchToVideoCall-call-failed"],
  [CallKitErrorCode.MICROPHONE_UNAVAILABLE, "microphone-unavailable"],
  [CallKitErrorCode.CAMERA_UNAVAILABLE, "camera-unavailable"],
  [CallKitErrorCode.BAN_DEVICE, "ban-device"],
  [CallKitErrorCode.NOT_SUPPORTED_WEBRTC, "not-supported-webrtc"],
  [CallKitErrorCode.ERROR_BLACKLIST, "blacklist-user-tips"],
  [CallKitErrorCode.INSECURE_PAGE, "environment-detection-failed"],
  [CallKitErrorCode.NO_NETWORK, "The network is poor during your current call"],
  [CallKitErrorCode.SENDER_MUTED, "not-support-multi-call"],
  [CallKitErrorCode.NOT_FRIENDS, "blacklist-user-tips"],
]);

/** The names under which call views share what they know with the views inside them. */
export const CallViewContextKey = {
  CallInfo: "CallInfoContextKey",
  CallerUserInfo: "CallerUserInfoContextKey",
  UserInfoExcludeVolume: "UserInfoExcludeVolumeContextKey",
  FloatWindow: "FloatWindowContextKey",
  CustomUIConfig: "CustomUIConfigContextKey",
  Translate: "translateContextKey",
  Popover: "PopoverContextKey",
  ButtonPanel: "ButtonPanelContextKey",
  Focus: "FocusContextKey",
} as const;

export { LOG_PREFIX } from "./log-prefix.ts";
/** The element around the whole call view. */
export const CALL_VIEW_ID = "qepcallkit-id";
/** The element that shows the user's own picture. */
export const LOCAL_VIDEO = "localVideo";
export const CALL_KIT_VERSION = "4.2.2";
/** How strongly the background is blurred; 0 switches the blur off. */
export const BLUR_LEVEL = 3;

/**
 * Works only with tables marked `as const`: without that, { EN: "en" } would give string instead
 * of "en", and the types above would accept any text.
 */
type ValueOf<Table> = Table[keyof Table];
