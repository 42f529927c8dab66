/*
 * Holds the English texts of errors and fills them with the details of a failure. A text is either
 * a fixed string or a function of `ErrorTextData`, and `fillErrorText` turns both into a string.
 * The internal dictionary is spread into the public one, so a key added to the first can also be
 * found in the second. The small functions at the end read optional details; a plain detail that
 * is missing is printed as the word "undefined". Nothing here keeps state.
 */
import { getValueType } from "../value-types.ts";

/** What a text is filled with; `fnName` is the public method. */
export interface ErrorTextData {
  fnName?: string;
  /**
   * The parameter's name as the text quotes it; it goes before `rule.name`.
   */
  key?: string;
  /**
   * The rule that the value broke. A text reads just the field it is about, such as `min` for
   * `INVALID_PARAMETER_MIN`, so the others may be absent.
   */
  rule?: {
    name?: string;
    /**
     * One type or an array of them, each a constructor or a word.
     */
    type?: unknown;
    values?: readonly unknown[];
    instanceOf?: unknown;
    min?: number;
    max?: number;
  };
  /**
   * For parameter errors the offending value itself. The texts about a remote user instead read
   * `userId` and `streamType` from it, so there it has to be the whole parameter object.
   */
  value?: unknown;
  /**
   * Usually put straight into a template, which calls its `toString`. A `CoreRtcError` then shows
   * its bare message without the code, while a plain `Error` shows its name as well.
   */
  error?: unknown;
  deviceType?: string;
  /**
   * Lets a text use details of its own, such as `roomId` or `errorCode`. The price is that the
   * compiler doesn't notice a misspelled detail; it is just printed as "undefined".
   */
  [detail: string]: unknown;
}

/**
 * Use a function only where the text needs details; a string is returned as it stands.
 */
type ErrorText = string | ((data: ErrorTextData) => string);

/**
 * `satisfies` checks the entries and types their `data`, yet keeps the exact keys. An annotation
 * with `Record<string, ErrorText>` would widen `ErrorMessageKey` to any string.
 */
const parameterTexts = {
  INVALID_PARAMETER_REQUIRED: (data) =>
    `'${keyOf(data)}' is a required param when calling ${data.fnName}(), received: ${data.value}.`,
  // Names the type of the value, not the value itself, which could be a large object.
  INVALID_PARAMETER_TYPE: (data) =>
    `'${keyOf(data)}' must be type of ${typesOf(data)} when calling ${data.fnName}(), received type: ${getValueType(data.value)}.`,
  INVALID_PARAMETER_EMPTY: (data) =>
    `'${keyOf(data)}' cannot be '${data.value}' when calling ${data.fnName}().`,
  INVALID_PARAMETER_INSTANCE: (data) =>
    `'${keyOf(data)}' must be instanceof ${nameOf(data.rule?.instanceOf)} when calling ${data.fnName}(), received type: ${getValueType(data.value)}.`,
  // With the values "big" and "small" the text reads "must be one of big|small".
  INVALID_PARAMETER_RANGE: (data) =>
    `'${keyOf(data)}' must be one of ${data.rule?.values?.join("|")} when calling ${data.fnName}(), received: ${data.value}.`,
  INVALID_PARAMETER_MIN: (data) =>
    `the min value of ${keyOf(data)} is ${data.rule?.min}, received: ${data.value}.`,
  INVALID_PARAMETER_MAX: (data) =>
    `the max value of ${keyOf(data)} is ${data.rule?.max}, received: ${data.value}.`,
} satisfies Record<string, ErrorText>;

/**
 * Shared by two keys, `CANNOT_LESS_THAN_ZERO` and `INVALID_PARAMETER_LESS_THAN_ZERO`, so that both
 * say the same.
 */
const cannotBeNegative = (data: ErrorTextData) =>
  `'${keyOf(data)}' cannot be less than 0 when calling ${data.fnName}().`;

/** The texts of failures inside the client, by the key that `composeErrorMessage` takes. */
export const ErrorMessageDictionary = {
  ...parameterTexts,
  CANNOT_LESS_THAN_ZERO: cannotBeNegative,
  // An empty description also falls back to the command.
  API_CALL_TIMEOUT: ({ commandDesc, command }) => `${commandDesc || command} timeout observed.`,
  SIGNAL_CHANNEL_SETUP_FAILED: ({ errorCode, errorMsg }) =>
    `SignalChannel setup failure: (errorCode: ${errorCode}, errorMsg: ${errorMsg} }).`,
  // With type "publish" and no message this gives "publish failed"; with the message "timeout" it
  // gives "publish failed: timeout."
  ERROR_MESSAGE: ({ type, message }) => `${type} failed${message ? `: ${message}.` : ""}`,
  EXCHANGE_SDP_FAILED: ({ errMsg }) => `exchange sdp failed ${errMsg}.`,
  UPLINK_RECONNECTION_FAILED:
    "uplink reconnection failed, please check your network and publish again.",
  DOWNLINK_RECONNECTION_FAILED:
    "downlink reconnection failed, please check your network and re-join room.",
  INVALID_PURE_AUDIO: "pureAudioPushMode must be 1 or 2.",
  INVALID_USER_DEFINE_RECORDID:
    "userDefineRecordId must be a sting literal contains (a-zA-Z),(0-9), underline and hyphen, within 64 bytes, and not be empty.",
  INVALID_USER_DEFINE_PUSH_ARGS:
    "userDefinePushArgs must be a sting literal within 256 bytes, and not be empty.",
  INVALID_JOIN: "duplicate join() called.",
  JOIN_ROOM_TIMEOUT: "join room timeout.",
  JOIN_ROOM_FAILED: ({ error, code }) => `Failed to join room - ${error} code: ${code}`,
  REJOIN_ROOM_FAILED: ({ roomId }) => `reJoin room: ${roomId} failed, please check your network.`,
  INVALID_DESTROY: "please call leave() before destroy().",
  SUBSCRIBE_FAILED: ({ userId, streamType, message }) =>
    `failed to subscribe ${userId} ${streamType} stream, reason: ${message}.`,
  SWITCH_ROLE_TIMEOUT: "switchRole timeout.",
  SWITCH_ROLE_FAILED: ({ code, message }) =>
    `switchRole failed, errCode: ${code} errMsg: ${message}.`,
  REPEAT_JOIN: "please avoid repeated join.",
  // The name comes from `funName`, a detail of its own beside `fnName`, so a caller has to pass it
  // under that key.
  CLIENT_DESTROYED: ({ funName }) => `failed to call ${funName}() because client was destroyed.`,
  PLAY_FAILED: ({ media, error }) => `${media} play failed, browser exception: ${error}`,
  NOT_SUPPORTED_HTTP:
    "http protocol does not support the ability to capture microphone, camera and screen. please use https to deploy your page.",
  NOT_SUPPORTED_MEDIA: "your browser or environment does not support navigator.mediaDevices.",
  NOT_SUPPORTED_H264ENCODE: "your device does not support H.264 encoding.",
  NOT_SUPPORTED_H264DECODE: "your device does not support H.264 decoding.",
  MICROPHONE_NOT_FOUND: "no microphone detected, please check your microphone.",
  CAMERA_NOT_FOUND: "no camera detected, please check your camera.",
  SIGNAL_RESPONSE_FAILED: ({ signalResponse, code, message }) =>
    `${signalResponse} failed, response code is ${code} , errMsg: ${message}.`,
  API_NOT_EXIST: ({ name }) => `experimental api ${name} does not exist.`,
  CONNECTION_CLOSED: "remoteStream has been unsubscribed or unpublished by remote user.",
  // `isSize` picks the limit that was hit: bytes with `maxSizeInSecond`, or calls with
  // `timesInSecond`. A limit of 30 calls reads "call times is over 30 in a second".
  CALL_FREQUENCY_LIMIT: ({ isSize, name, timesInSecond, maxSizeInSecond }) =>
    isSize
      ? `api ${name} call size is over ${maxSizeInSecond} bytes in a second.`
      : `api ${name} call times is over ${timesInSecond} in a second.`,
  CONNECTION_ABORTED: ({ reason }) => `connection aborted due to: ${reason}`,
  // `message` is unknown, so `String` makes the search work even when it is missing. If it
  // contains the marker, the text names the user and stream instead of showing the raw message.
  API_CALL_ABORTED: ({ message, userId, streamType }) =>
    String(message).includes("REMOTE_STREAM_NOT_EXIST")
      ? `Subscribe ${userId} ${streamType} stream aborted, reason: remote user ${userId} unpublished stream.`
      : `API aborted, reason: ${message}`,
} satisfies Record<string, ErrorText>;
/**
 * Comes from the dictionary, so `composeErrorMessage` accepts no key without a text.
 * `ErrorCodeMessages` gives no such promise: it is looked up by any string and may yield
 * `undefined`.
 */
export type ErrorMessageKey = keyof typeof ErrorMessageDictionary;

/** The texts of public errors by the names of their codes. */
export const ErrorCodeMessages: Readonly<Partial<Record<string, ErrorText>>> = {
  ...ErrorMessageDictionary,

  INVALID_PARAMETER: ({ fnName }) =>
    `the parameters of the '${fnName}' you called does not meet the requirements, please check the API documentation.`,
  INVALID_PARAMETER_LESS_THAN_ZERO: cannotBeNegative,
  INVALID_ELEMENT_ID: (data) =>
    `'${keyOf(data)}' is not found in the document object when calling ${data.fnName}().`,
  INVALID_ELEMENT_ID_TYPE: (data) =>
    `the element corresponding to '${keyOf(data)}' must be instanceof HTMLElement when calling ${data.fnName}(), received: ${data.type}.`,
  INVALID_STREAM_ID: (data) =>
    `'${keyOf(data)}' can only consist of uppercase and lowercase english letters (a-zA-Z), numbers (0-9), hyphens and underscores.`,
  INVALID_ROOM_ID_STRING: (data) => `'${keyOf(data)}' must be a valid string.`,
  INVALID_ROOM_ID_INTEGER: (data) => `'${keyOf(data)}' must be an integer between [1, 4294967294].`,
  INVALID_STREAM_TYPE: ({ fnName }) =>
    `'streamType' is required when 'userId' is not '*', calling ${fnName}()`,
  INVALID_ROOM_ID_REQUIRED:
    "at least one of 'roomId'(between [1, 4294967294]) and 'strRoomId'(not empty) is required.",
  INVALID_ROOM_ID_INTEGER_STRING: (data) =>
    `'${keyOf(data)}' must be an integer but go a string, use 'parseInt' to convert it or use 'strRoomId' instead.`,
  INVALID_BUFFER_EMPTY: (data) => `the buffer size of paramerter '${keyOf(data)}' cannot be empty`,
  INVALID_BUFFER_OVERSIZE: "buffer size is over 1000 Bytes",
  // The key is the kind of id that the current room uses, and the received kind is taken to be the
  // other one. With "strRoomId" the text says "received 'roomId'"; any other key says "received
  // 'strRoomId'".
  INVALID_ROOM_ID_TYPE_MISMATCH: (data) =>
    `The type of target roomId must match the current roomId. Current room is using '${keyOf(data)}', but received '${keyOf(data) === "strRoomId" ? "roomId" : "strRoomId"}'.`,
  INVALID_ROOM_ID_DUPLICATE: (data) =>
    `the target '${keyOf(data)}' must not be the same as the current '${keyOf(data)}'.`,
  INVALID_IMAGE_URL: "The 'src' param must be filled in when the background type is image.",

  INVALID_OPERATION: ({ fnName }) =>
    `the API '${fnName}' you called does not meet the requirements, please check the API documentation.`,
  INVALID_OPERATION_NOT_JOINED: ({ fnName }) =>
    `cannot ${fnName} because you are not enter room yet.`,
  INVALID_OPERATION_REMOTE_USER_NOT_EXIST: ({ fnName, value }) =>
    `cannot ${fnName} because remote user(userId: ${fieldOf(value, "userId")}) does not publishing stream.`,
  INVALID_OPERATION_STREAM_TYPE_NOT_EXIST: ({ fnName, value }) =>
    `cannot ${fnName} because remote user(userId: ${fieldOf(value, "userId")}) does not publishing ${fieldOf(value, "streamType")} video.`,
  INVALID_OPERATION_REPEAT_CALL: ({ fnName }) =>
    `you are already ${fnName}(), cannot repeated call '${fnName}'.`,
  INVALID_OPERATION_NEED_VIDEO: ({ fnName }) =>
    `cannot call '${fnName}' because the camera is not turned on.`,
  INVALID_OPERATION_NEED_AUDIO: ({ fnName }) =>
    `cannot call '${fnName}' because the microphone or screen share is not turned on.`,
  INVALID_ROLE_AUDIENCE: "role: 'audience' cannot call this api.",
  INVALID_NOT_ENABLE_SEI: "you need to enable SEI in QVMR.create({ enableSEI: true })",
  INVALID_NEED_CALL_PUBLISHED: ({ fnName }) => `you need to call ${fnName}() after publish stream.`,

  ENV_NOT_SUPPORTED: ({ fnName }) =>
    `the current browser does not support the capability of the function '${fnName}' you are calling, please check the API documentation.`,
  NOT_SUPPORTED_WEBRTC:
    "the current browser does not support WebRTC capability, please check the SDK documentation.",
  NOT_SUPPORTED_H264_ENCODE: "this browser does not support H264 encode.",
  NOT_SUPPORTED_H264_DECODE: "this browser does not support H264 decode.",
  NOT_SUPPORTED_SCREEN_SHARE:
    "this browser does not support screen share, please check the browser version.",
  NOT_SUPPORTED_SMALL_VIDEO:
    "this browser does not support small video, please check the browser version.",
  NOT_SUPPORTED_SEI: "this browser does not support SEI, please check the browser version.",
  NOT_SUPPORTED_WEBGL: "this browser does not support WebGL, please check the browser version.",
  NOT_SUPPORTED_CHROME_VERSION: ({ fnName }) =>
    `cannot call ${fnName} because the browser version is too low, please upgrade to the latest version`,

  // No full stop before `reasonOf`: it ends the sentence itself, with or without a cause. The
  // device texts below that call it rely on the same.
  DEVICE_ERROR: (data) => `'${data.fnName}' got device exception${reasonOf(data)}`,
  // Without a `deviceType` the device follows from the method's name: a name containing "screen"
  // gives "no screen share detected".
  DEVICE_NOT_FOUND_ERROR: (data) =>
    `NotFoundError, no ${deviceOf(data)} detected, please check your device and the configuration on '${data.fnName}'${reasonOf(data)}`,
  DEVICE_NOT_ALLOWED_ERROR: (data) =>
    `NotAllowedError, you have disabled ${deviceOf(data)} access, please allow the current application to use the ${deviceOf(data)}${reasonOf(data)}`,
  DEVICE_NOT_READABLE_ERROR: (data) =>
    `NotReadableError, the ${deviceOf(data)} maybe in use by another APP, please check if the device is pre-occupied by another APP.`,
  DEVICE_OVERCONSTRAINED_ERROR: (data) =>
    `OverconstrainedError, the device ID is incorrect, please check whether the device ID passed in is correct${reasonOf(data)}`,
  DEVICE_INVALID_STATE_ERROR: (data) =>
    `InvalidStateError, after the user clicks and interacts with the page, turn on the ${deviceOf(data)}${reasonOf(data)}`,
  DEVICE_SECURITY_ERROR: (data) =>
    `SecurityError, check whether the system security policy restricts the use of the ${deviceOf(data)}, and it is recommended to turn on the ${deviceOf(data)} after the user interacts with the page${reasonOf(data)}`,
  // Builds its own ending, because the cause follows here without the comma that `reasonOf` puts
  // first.
  DEVICE_ABORT_ERROR: ({ error }) =>
    `AbortError, an unknown exception in the system makes the device unusable, recommended to change the device or browser and re-check whether the device is normal${error ? ` error: ${error}.` : "."}`,
  // A missing error name becomes an empty string rather than "undefined". The cause comes through
  // `causeOf`, so a `CoreRtcError` appears without its code tag.
  CAMERA_RECOVER_FAILED: ({ error }) =>
    `camera recover capture failed ${fieldOf(error, "name") ?? ""}: ${causeOf(error)}`,
  MICROPHONE_RECOVER_FAILED: ({ error }) =>
    `microphone recover capture failed ${fieldOf(error, "name") ?? ""}: ${causeOf(error)}`,

  SERVER_ERROR: ({ fnName, error }) =>
    `'${fnName}' got server error: ${error}, please check the SDK documentation.`,

  OPERATION_FAILED: ({ fnName, error }) => `'${fnName}' failed, reason: ${error}`,
  FIREWALL_RESTRICTION:
    "media connection failure due to firewall restrictions, please try to change your network.",
  EVENT_HANDLER_ERROR: ({ eventName }) =>
    `an error was caught on qvmr.on('${eventName}', handler), please check your code on 'handler'.`,
  // Reads `message` directly, unlike the recovery texts, so a `CoreRtcError` shows its code tag
  // here.
  VIDEO_CONTEXT_ERROR: ({ reason, error }) =>
    `video context error ${reason} ${fieldOf(error, "name") ?? ""} ${fieldOf(error, "message") ?? ""}`,

  OPERATION_ABORT: ({ fnName }) => `'${fnName}' abort`,
  UNKNOWN_ERROR: (data) => `'${data.fnName}' throw unknown exception${reasonOf(data)}`,
};

/**
 * A missing text, as for a name that `ErrorCodeMessages` doesn't have, gives an empty string
 * instead of throwing.
 */
export function fillErrorText(text: ErrorText | undefined, data: ErrorTextData): string {
  return typeof text === "function" ? text(data) : (text ?? "");
}

/** The device that a public method turns on. */
export function deviceTypeOfFunction(functionName: string): string {
  // Lower case makes the search match camel case names, such as "Audio" in "startLocalAudio".
  const name = functionName.toLowerCase();
  // Tested before "audio", so a name that contains both words counts as screen share.
  if (name.includes("screen")) return "screen share";
  // The camera is the fallback for every other name, even an empty one.
  return name.includes("audio") ? "microphone" : "camera";
}

/**
 * An empty `key` falls through to the rule's name as well, since the test is for truthiness.
 */
function keyOf({ key, rule }: ErrorTextData): string | undefined {
  return key || rule?.name;
}

/**
 * An array such as `[String, "number"]` becomes "String|number", and a missing rule gives
 * "undefined".
 */
function typesOf({ rule }: ErrorTextData): string {
  return Array.isArray(rule?.type) ? rule.type.map(nameOf).join("|") : nameOf(rule?.type);
}

/**
 * A constructor is shown by its name, because `String` would print its whole source.
 */
function nameOf(type: unknown): string {
  return typeof type === "function" ? type.name : String(type);
}

/**
 * A given `deviceType` wins. With neither detail the empty name leads to "camera".
 */
function deviceOf({ deviceType, fnName = "" }: ErrorTextData): string {
  return deviceType || deviceTypeOfFunction(fnName);
}

/**
 * The cause "busy" gives ", error: busy." and no cause gives "." alone. Any falsy error counts as
 * none.
 */
function reasonOf({ error }: ErrorTextData): string {
  return error ? `, error: ${error}.` : ".";
}

/**
 * Only null or undefined moves on to `message`; an empty `originMessage` is kept.
 */
function causeOf(error: unknown): unknown {
  return fieldOf(error, "originMessage") ?? fieldOf(error, "message");
}

/**
 * Callers pass unknown values, so null and undefined give `undefined` here instead of throwing
 * while an error is being reported. The cast checks nothing at run time.
 */
function fieldOf(value: unknown, field: string): unknown {
  return (value as Record<string, unknown> | null | undefined)?.[field];
}
