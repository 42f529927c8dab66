/*
 * Describes as data what the public calls accept: kinds of value, allowed values, bounds and
 * nested fields. validateArgs gets the rule of a method together with the client and the
 * arguments. What a table can't express stands in validate functions, which read the state of the
 * client's room, such as whether it is joined, and throw an RtcError. Small rules at the top are
 * spread into larger ones, so a change there reaches each rule built from them. Within a validate
 * function the first failed check decides the error, so the order of checks is part of the
 * behaviour.
 */
import type {
  EnterRoomOptions,
  LocalAudioOptions,
  LocalVideoOptions,
  RemoteVideoId,
  ScreenShareOptions,
  StopRemoteVideoOptions,
} from "../call-options.ts";
import { checkSmallStreamProfile } from "../picture-options.ts";
import { VideoCodec } from "../../base/enums.ts";
import { ErrorCode, ErrorCodeDictionary } from "../../base/errors/error-codes.ts";
import { RtcError, type RtcErrorOptions } from "../../base/errors/public-error.ts";
import { IS_SEI_SUPPORTED, isScreenCaptureApiAvailable } from "../../base/platform/features.ts";
import { isUsedInHttpProtocol } from "../../base/platform/media-devices.ts";
import { MAX_CUSTOM_MESSAGE_BYTES } from "../../protocol/index.ts";
import type { SwitchRoomOptions } from "../../room/room-switch.ts";
import type { Room } from "../../room/room.ts";
import type { ArgumentRules, ParameterRule } from "./argument-check.ts";
import { checkRoomName, createRoomIdError } from "./room-id-checks.ts";

const FILL_MODES = ["contain", "cover", "fill"];
const STREAM_TYPES = ["main", "sub"];

/**
 * This rule and the next ones are building blocks. They are spread into new objects, never
 * changed, because many rules share them.
 */
const text: ParameterRule = { type: "string" };
const number: ParameterRule = { type: "number" };
const boolean: ParameterRule = { type: "boolean" };
const requiredText: ParameterRule = { ...text, required: true };
/**
 * Reading the class through globalThis gives undefined where the platform lacks it, while the bare
 * name would throw as soon as the module loads. The value is read once, at load.
 */
const mediaTrack: ParameterRule = { instanceOf: globalThis.MediaStreamTrack };
const fillMode: ParameterRule = { ...text, values: FILL_MODES };
/**
 * Shared by the small camera picture and the screen share profile, both of which may also be given
 * as a string.
 */
const pictureSize = { width: number, height: number, frameRate: number, bitrate: number };

/**
 * A string is taken as the id of an element, but just at the top level. Inside an array the items
 * must be elements themselves, so ["nowhere"] fails at view[0] with another error than "nowhere"
 * does.
 */
export const viewRule: ParameterRule = {
  type: ["string", globalThis.HTMLElement, null, "array"],
  arrayItem: { instanceOf: globalThis.HTMLElement },
  // Elements, null and arrays pass at the typeof test. An id must be in the document at the time
  // of the call, so the element has to be inserted first.
  validate(value, key, fnName) {
    if (typeof value !== "string" || document.getElementById(value)) return;
    throw createParameterError("INVALID_ELEMENT_ID", fnName, { key });
  },
};

const userIdRule: ParameterRule = { ...requiredText, name: "userId" };

/**
 * Starting and updating the camera share this rule, so a field added here is accepted by both.
 */
const cameraOptionRule: ParameterRule = {
  type: "object",
  properties: {
    cameraId: text,
    useFrontCamera: boolean,
    fillMode,
    mirror: { type: ["string", "boolean"], values: [true, false, "view", "publish", "both"] },
    small: { type: ["string", "object", "boolean"], properties: pictureSize },
    videoTrack: mediaTrack,
  },
};

const screenShareOptionRule: ParameterRule = {
  type: "object",
  properties: {
    systemAudio: boolean,
    fillMode,
    profile: { type: ["string", "object"], properties: pictureSize },
    videoTrack: mediaTrack,
    audioTrack: mediaTrack,
  },
};

/**
 * Capture volume has a lower bound only, while the ear monitor stops at 100. Echo cancellation
 * names no type, since its list mixes booleans and strings.
 */
const audioOptionRule: ParameterRule = {
  type: "object",
  properties: {
    microphoneId: text,
    audioTrack: mediaTrack,
    captureVolume: { ...number, min: 0 },
    earMonitorVolume: { ...number, min: 0, max: 100 },
    profile: { type: ["string", "object"], properties: { bitrate: number, channelCount: number } },
    echoCancellation: { values: [true, false, "remote-only", "all"] },
    autoGainControl: boolean,
    noiseSuppression: boolean,
  },
};

/**
 * Has no name of its own: the start and update entries below spread it and add theirs, so both run
 * the same validate.
 */
const remoteVideoRule: ParameterRule = {
  required: true,
  type: "object",
  properties: {
    view: viewRule,
    userId: requiredText,
    streamType: { values: STREAM_TYPES, required: true },
    option: { type: "object", properties: { fillMode, mirror: boolean } },
  },
  // Goes from the general to the particular: joined, then user known, then stream published. With
  // videoAvailable false and hasAuxiliary true, "sub" returns and "main" throws.
  validate(config: RemoteVideoId, _key, fnName, _className, { room }) {
    checkJoined(room.isJoined, fnName);
    const user = room.remotePublishedUserMap.get(config.userId);
    checkRemoteUserPublishing(user !== undefined, fnName, config);
    // The check above has thrown if the user is missing. The compiler can't see that through a
    // boolean parameter, hence the exclamation mark.
    const { videoAvailable, hasAuxiliary } = user!.muteState;
    if (config.streamType === "main" ? videoAvailable : hasAuxiliary) return;
    throw createOperationError("INVALID_OPERATION_STREAM_TYPE_NOT_EXIST", fnName, {
      value: config,
    });
  },
};

/** What the arguments of each public method must be like. */
export const ApiRules = {
  create: [
    { name: "RoomConfig", instanceOf: Function },
    {
      name: "CreateConfig",
      type: "object",
      properties: { plugins: { type: "array", arrayItem: { instanceOf: Function } } },
    },
  ],

  enterRoom: {
    name: "EnterRoomConfig",
    required: true,
    type: "object",
    properties: {
      sdkAppId: { required: true, type: "number", allowEmpty: false },
      userId: { ...requiredText, allowEmpty: false },
      userSig: { ...requiredText, allowEmpty: false },
      scene: { ...text, values: ["live", "rtc"] },
      role: { ...text, values: ["audience", "anchor"] },
      roomId: { type: ["string", "number"] },
      strRoomId: text,
      proxy: {
        type: ["object", "string"],
        properties: {
          websocketProxy: text,
          turnServer: {
            type: ["object", "array"],
            properties: {
              url: requiredText,
              username: text,
              credential: text,
              credentialType: { ...text, values: ["password"] },
            },
          },
          loggerProxy: text,
          webtransportProxy: text,
        },
      },
      enableAutoPlayDialog: boolean,
      userDefineRecordId: text,
      latencyLevel: number,
      playoutDelay: {
        type: "object",
        properties: {
          min: { ...number, min: 0, max: 1000 },
          max: { ...number, min: 0, max: 10_000 },
        },
      },
    },
    // A second entry is refused before the room names are looked at, so a joined client gets the
    // repeat error even with a faulty name.
    validate(options: EnterRoomOptions, _key, fnName, _className, { room }) {
      if (room.isJoined) throw createOperationError("INVALID_OPERATION_REPEAT_CALL", fnName);
      // The type rule lets strings through on purpose of this branch: "123" gets an error that
      // speaks of parseInt instead of a plain type error. Zero and the empty string are falsy and
      // go on to checkRoomName.
      if (options.roomId && typeof options.roomId !== "number") {
        throw createRoomIdError("INVALID_ROOM_ID_INTEGER_STRING", fnName, "roomId");
      }
      checkRoomName(options, fnName);
    },
  },

  switchRoom: {
    name: "switchRoomConfig",
    required: true,
    type: "object",
    properties: {
      roomId: number,
      strRoomId: text,
      privateMapKey: text,
      userSig: requiredText,
      autoSubscribeCount: { ...number, min: 0, max: 50 },
    },
    // The target is compared with the current room before its name is checked. In a text-named
    // room, { roomId: 5 } is therefore reported as the wrong kind of name, although 5 alone would
    // do for entering.
    validate(options: SwitchRoomOptions, _key, fnName, _className, { room }) {
      checkJoined(room.isJoined, fnName);
      checkTargetRoom(options, fnName, room);
      checkRoomName(options, fnName);
    },
  },

  switchRole: {
    name: "role",
    required: true,
    values: ["anchor", "audience"],
    // A role may also be changed while the entry is still under way, so isJoining is enough.
    validate: (_role, _key, fnName, _className, { room }) =>
      checkJoined(room.isJoining || room.isJoined, fnName),
  },

  startLocalAudio: {
    name: "LocalAudioConfig",
    type: "object",
    properties: { publish: boolean, option: audioOptionRule },
    // The configuration is not required, so it may be undefined here. A call without arguments
    // still goes through the check for capture.
    validate: (config: LocalAudioOptions | undefined) =>
      checkCaptureAllowed(config?.option?.audioTrack),
  },
  updateLocalAudio: {
    name: "updateLocalAudioConfig",
    required: true,
    type: "object",
    properties: { publish: boolean, mute: boolean, option: audioOptionRule },
  },

  startLocalVideo: {
    name: "LocalVideoConfig",
    type: "object",
    properties: {
      view: viewRule,
      mute: { type: ["boolean", "string"] },
      publish: boolean,
      capture: boolean,
      option: cameraOptionRule,
    },
    // Here too the configuration may be missing, and then there is no small picture to check.
    // Otherwise checkSmallStreamProfile may remove option.small from the caller's own object, as
    // it does for 720p beside a 240p profile.
    validate(config: LocalVideoOptions | undefined, _key, _fnName, _className, { _log }) {
      checkCaptureAllowed(config?.option?.videoTrack);
      if (config) checkSmallStreamProfile(config, _log);
    },
  },
  updateLocalVideo: {
    name: "updateLocalVideoConfig",
    required: true,
    type: "object",
    properties: {
      view: viewRule,
      publish: boolean,
      capture: boolean,
      mute: { type: ["boolean", "string"] },
      option: cameraOptionRule,
    },
    // The configuration is required here, so it is passed on without a test for undefined. Unlike
    // at the start, the capture check is not repeated.
    validate: (config: LocalVideoOptions, _key, _fnName, _className, { _log }) =>
      checkSmallStreamProfile(config, _log),
  },

  startScreenShare: {
    name: "ScreenShareConfig",
    type: "object",
    properties: { view: viewRule, publish: boolean, option: screenShareOptionRule },
    // A track given by the caller needs no capture, so neither the page's protocol nor the screen
    // capture API matters then.
    validate(config: ScreenShareOptions | undefined, _key, fnName) {
      if (config?.option?.videoTrack) return;
      checkCaptureAllowed(undefined);
      if (!isScreenCaptureApiAvailable()) {
        throw createSupportError("NOT_SUPPORTED_SCREEN_SHARE", fnName);
      }
    },
  },
  updateScreenShare: {
    name: "updateScreenShareConfig",
    required: true,
    type: "object",
    properties: { view: viewRule, publish: boolean, option: screenShareOptionRule },
  },

  startRemoteVideo: { ...remoteVideoRule, name: "startRemoteVideoConfig" },
  updateRemoteVideo: { ...remoteVideoRule, name: "updateRemoteVideoConfig" },
  stopRemoteVideo: {
    name: "stopRemoteVideoConfig",
    required: true,
    type: "object",
    properties: { userId: requiredText, streamType: { values: STREAM_TYPES } },
    // Whether streamType is needed depends on userId, which the properties can't say: "*" passes
    // without one, while { userId: "ben" } alone is refused.
    validate({ userId, streamType }: StopRemoteVideoOptions, _key, fnName) {
      if (userId === "*" || streamType) return;
      throw createParameterError("INVALID_STREAM_TYPE", fnName);
    },
  },

  muteRemoteAudio: [userIdRule, { ...boolean, name: "mute", required: true }],
  setRemoteAudioVolume: [userIdRule, { ...number, name: "volume", required: true, min: 0 }],
  enableAudioVolumeEvaluation: [
    { ...number, name: "interval" },
    { ...boolean, name: "enableInBackground" },
  ],

  sendSEIMessage: [
    {
      name: "buffer",
      required: true,
      instanceOf: ArrayBuffer,
      // What the browser and the settings rule out is reported first, then the size of the buffer,
      // then the missing room. Codec and connection are looked at last, once the room is known to
      // be joined.
      validate(buffer: ArrayBuffer, _key, fnName, _className, { room }) {
        if (!IS_SEI_SUPPORTED) throw createSupportError("NOT_SUPPORTED_SEI", fnName);
        if (!room.enableSEI) throw createOperationError("INVALID_NOT_ENABLE_SEI", fnName);
        checkMessageSize(buffer, "buffer", fnName);
        checkJoined(room.isJoined, fnName);
        // Nothing travels in VP8, nor over a connection for each stream.
        const canTravel = room.enableSPC && room.videoCodec !== VideoCodec.VP8;
        if (!canTravel) throw createSupportError("NOT_SUPPORTED_SEI", fnName);
      },
    },
    {
      name: "options",
      type: "object",
      properties: {
        seiPayloadType: { ...number, values: [5, 243] },
        toSubStream: {
          ...boolean,
          // A falsy value means the main stream. The stream that is asked for must already be
          // published, whatever the state of the other one.
          validate(toSubStream, key, fnName, _className, { room }) {
            if (toSubStream ? room.isAuxStreamPublished : room.isMainStreamPublished) return;
            throw createOperationError("INVALID_NEED_CALL_PUBLISHED", fnName, { key });
          },
        },
      },
    },
  ],
  sendCustomMessage: {
    name: "message",
    required: true,
    type: "object",
    properties: {
      cmdId: { ...number, required: true, min: 1, max: 10 },
      data: {
        instanceOf: ArrayBuffer,
        required: true,
        validate: (data: ArrayBuffer, key, fnName) => checkMessageSize(data, key, fnName),
      },
    },
    // Just the pair of live scene and audience role is refused. A room with another scene lets the
    // same role send.
    validate(_message, _key, fnName, _className, { room }) {
      checkJoined(room.isJoined, fnName);
      if (room.scene !== "live" || room.role !== "audience") return;
      throw createOperationError("INVALID_ROLE_AUDIENCE", fnName);
    },
  },
} satisfies Record<string, ArgumentRules>;

/**
 * Stands outside ApiRules, so it has no method name as a key and is exported by itself.
 */
export const audioFrameEventRule: ParameterRule = {
  name: "options",
  type: "object",
  required: true,
  properties: {
    enable: { ...boolean, required: true },
    userId: requiredText,
    sampleRate: { ...number, values: [8000, 16_000, 32_000, 44_100, 48_000] },
    channelCount: { ...number, values: [1, 2] },
    port: { type: "messageport" },
  },
};

/**
 * Takes a boolean and not the room, so that a caller can widen the condition, as switchRole does
 * with isJoining.
 */
export function checkJoined(isJoined: boolean, fnName: string): void {
  if (!isJoined) throw createOperationError("INVALID_OPERATION_NOT_JOINED", fnName);
}

function checkRemoteUserPublishing(isFound: boolean, fnName: string, value: unknown): void {
  if (!isFound) {
    throw createOperationError("INVALID_OPERATION_REMOTE_USER_NOT_EXIST", fnName, { value });
  }
}

/** Browsers give no devices to pages that came over a network in the clear. */
function checkCaptureAllowed(givenTrack: MediaStreamTrack | undefined): void {
  // A track from the caller passes on any page, since no device has to be opened for it.
  if (!givenTrack && isUsedInHttpProtocol()) throw createSupportError("NOT_SUPPORTED_HTTP");
}

/**
 * The limit itself is allowed: with 1000 bytes as the maximum, 1000 pass and 1001 throw. An empty
 * buffer has an error of its own.
 */
function checkMessageSize({ byteLength }: ArrayBuffer, key: string, fnName: string): void {
  if (byteLength > MAX_CUSTOM_MESSAGE_BYTES) {
    throw createParameterError("INVALID_BUFFER_OVERSIZE", fnName, { key });
  }
  if (byteLength === 0) throw createParameterError("INVALID_BUFFER_EMPTY", fnName, { key });
}

/** The other room must have the same kind of name. */
function checkTargetRoom(
  { roomId, strRoomId }: SwitchRoomOptions,
  fnName: string,
  room: Room,
): void {
  // The current room decides which field counts: strRoomId if it has a text name, roomId
  // otherwise. The chosen key is also the one named in the error.
  const { useStringRoomId } = room;
  const key = useStringRoomId ? "strRoomId" : "roomId";
  // A numeric target is compared with the number made from the room's own id, so 5 matches a room
  // that keeps its id as "5".
  const isSame = useStringRoomId ? strRoomId === room.roomId : roomId === Number(room.roomId);
  if (isSame) throw createRoomIdError("INVALID_ROOM_ID_DUPLICATE", fnName, key);

  // The two kinds are not treated alike. In a text-named room a nonzero roomId is refused even
  // beside a strRoomId, while in a numbered room a strRoomId is refused just when roomId is
  // missing or 0. If both are missing, nothing is thrown here and checkRoomName comes next.
  const isOfOtherKind = useStringRoomId ? Boolean(roomId) : !roomId && Boolean(strRoomId);
  if (isOfOtherKind) throw createRoomIdError("INVALID_ROOM_ID_TYPE_MISMATCH", fnName, key);
}

/**
 * Ties each detail to a key of the dictionary, so a misspelled one doesn't compile.
 */
type Detail = keyof typeof ErrorCodeDictionary & string;
type Parameters = RtcErrorOptions["messageParams"];

/**
 * This and the two functions below return the error and leave the throw to the caller, so the
 * compiler sees that the path ends there.
 */
function createParameterError(detail: Detail, fnName: string, messageParams?: Parameters) {
  const extraCode = ErrorCodeDictionary[detail];
  return new RtcError({ code: ErrorCode.INVALID_PARAMETER, extraCode, fnName, messageParams });
}

function createOperationError(detail: Detail, fnName: string, messageParams?: Parameters) {
  const extraCode = ErrorCodeDictionary[detail];
  return new RtcError({ code: ErrorCode.INVALID_OPERATION, extraCode, fnName, messageParams });
}

/**
 * The method name is optional because checkCaptureAllowed doesn't know which call it serves.
 */
function createSupportError(detail: Detail, fnName?: string) {
  const extraCode = ErrorCodeDictionary[detail];
  return new RtcError({ code: ErrorCode.ENV_NOT_SUPPORTED, extraCode, fnName });
}
