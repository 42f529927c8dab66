/*
 * Lists which wrappers go around which methods of the client, and supplies the helpers those
 * wrappers need to group, compare and limit calls. Calls under the same group name take turns:
 * `enterRoom`, `_exitRoom` and `switchRole` share "room", while remote pictures and voices get
 * names of their own per user. Some stops are split: `exitRoom`, `stopScreenShare` and
 * `stopRemoteVideo` are logged, and the turn sits on their underscored counterparts.
 */
import { validateApiArgs } from "./calls/argument-check.ts";
import { ApiRules } from "./calls/argument-rules.ts";
import { callFrequencyLimit } from "../base/call-limits.ts";
import { apiCallLog } from "./calls/call-log.ts";
import type { Method, MethodWrapper, WrapperTable } from "./calls/method-wrappers.ts";
import { asStartOperation, asStopOperation, asUpdateOperation } from "./calls/operations.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { ErrorCode } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import type {
  EnterRoomOptions,
  LocalAudioOptions,
  StopRemoteVideoOptions,
} from "./call-options.ts";
import type { QVMR } from "./media-client.ts";

const VOLUME_PAUSE_MS = 200;
const MESSAGES_PER_SECOND = 30;
/**
 * Counts beside the number of messages: at the full 30 a second, 8000 bytes leave about 266 for
 * each, and eight messages of 1000 bytes use them up alone.
 */
const MESSAGE_BYTES_PER_SECOND = 8000;

/** What stands around each call, from the outside in: the check of its arguments, its turn, its lines in the log. */
export const publicCalls: WrapperTable<QVMR> = {
  enterRoom: [
    validateApiArgs(ApiRules.enterRoom),
    asStartOperation("room", ([running], [next]) => isSameEntrance(running, next)),
    nameUserInLog,
    apiCallLog(),
  ],
  exitRoom: [apiCallLog()],
  _exitRoom: [asStopOperation("room")],
  switchRoom: [validateApiArgs(ApiRules.switchRoom), apiCallLog()],
  switchRole: [
    validateApiArgs(ApiRules.switchRole),
    asUpdateOperation("room", { merge: (_waiting, next) => next }),
    apiCallLog(),
  ],
  destroy: [apiCallLog()],

  startLocalAudio: [
    validateApiArgs(ApiRules.startLocalAudio),
    asStartOperation(
      "audio",
      ([running], [next]) => running?.option?.microphoneId === next?.option?.microphoneId,
    ),
    apiCallLog(),
  ],
  updateLocalAudio: [
    validateApiArgs(ApiRules.updateLocalAudio),
    asUpdateOperation("audio", {
      debounce: {
        delay: VOLUME_PAUSE_MS,
        // What else is said must not outlive a newer word, nor be lost to a newer volume.
        isNeedToDebounce: ([options]) => hasVolume([options]) && isVolumeAlone(options),
        isReplacing: hasVolume,
      },
    }),
    apiCallLog(),
  ],
  stopLocalAudio: [asStopOperation("audio"), apiCallLog()],

  startLocalVideo: [
    validateApiArgs(ApiRules.startLocalVideo),
    asStartOperation(
      "video",
      ([running], [next]) => running?.option?.cameraId === next?.option?.cameraId,
    ),
    apiCallLog(),
  ],
  updateLocalVideo: [
    validateApiArgs(ApiRules.updateLocalVideo),
    asUpdateOperation("video"),
    apiCallLog(),
  ],
  stopLocalVideo: [asStopOperation("video"), apiCallLog()],

  startScreenShare: [
    validateApiArgs(ApiRules.startScreenShare),
    asStartOperation("screen"),
    apiCallLog(),
  ],
  updateScreenShare: [
    validateApiArgs(ApiRules.updateScreenShare),
    asUpdateOperation("screen"),
    apiCallLog(),
  ],
  stopScreenShare: [apiCallLog()],
  _stopScreenShare: [asStopOperation("screen")],

  startRemoteVideo: [
    validateApiArgs(ApiRules.startRemoteVideo),
    asStartOperation(getVideoGroup),
    apiCallLog({ getSubject: getVideoName }),
  ],
  updateRemoteVideo: [
    validateApiArgs(ApiRules.updateRemoteVideo),
    asUpdateOperation(getVideoGroup),
    apiCallLog({ getSubject: getVideoName }),
  ],
  stopRemoteVideo: [
    validateApiArgs(ApiRules.stopRemoteVideo),
    apiCallLog({ getSubject: getVideoName }),
  ],
  _stopRemoteVideo: [asStopOperation(getVideoGroup)],

  muteRemoteAudio: [
    validateApiArgs(ApiRules.muteRemoteAudio),
    apiCallLog({ getSubject: ([userId]) => userId }),
  ],
  _startRemoteAudio: [asStartOperation(getAudioGroup)],
  _stopRemoteAudio: [asStopOperation(getAudioGroup)],
  setRemoteAudioVolume: [validateApiArgs(ApiRules.setRemoteAudioVolume), apiCallLog()],
  enableAudioVolumeEvaluation: [validateApiArgs(ApiRules.enableAudioVolumeEvaluation)],
  getVideoSnapshot: [apiCallLog()],
  _setCurrentSpeaker: [apiCallLog()],

  use: [
    apiCallLog({
      // `use` takes a plug-in class or an object that holds one. The log line gets the class's
      // `Name` and the assets path, "default" when none was passed, in place of that argument.
      replaceArg([choice]) {
        const { plugin, assetsPath = "default" } = "plugin" in choice ? choice : { plugin: choice };
        return { argIndex: 0, value: { name: plugin.Name, assetsPath } };
      },
    }),
  ],
  sendSEIMessage: [
    validateApiArgs(ApiRules.sendSEIMessage),
    limitMessages((buffer) => buffer.byteLength),
  ],
  sendCustomMessage: [
    validateApiArgs(ApiRules.sendCustomMessage),
    limitMessages(({ data }) => data.byteLength),
  ],
};

export const staticCalls: WrapperTable<Pick<typeof QVMR, "_create">> = {
  _create: [validateApiArgs(ApiRules.create)],
};

/** Already the first line about a call belongs to the user. */
function nameUserInLog(
  _name: string,
  method: Method<QVMR, [EnterRoomOptions]>,
): Method<QVMR, [EnterRoomOptions]> {
  // Placed inside the turn and outside the log wrapper: the IDs are set before the call is logged,
  // and a call refused earlier leaves them as they were. A plain function, because `this` has to
  // be the client.
  return function (options) {
    this._log.setUserId(options.userId);
    this._log.setSdkAppId(options.sdkAppId);
    return method.call(this, options);
  };
}

/**
 * Other options don't count: entering room 12 again as the same user is the same entrance even if
 * the rest differs. Comparison is strict, so `roomId` 12 and `roomId` "12" differ, and a key
 * missing on both sides matches.
 */
function isSameEntrance(running: EnterRoomOptions, next: EnterRoomOptions): boolean {
  const keys = ["roomId", "strRoomId", "userId", "sdkAppId"] as const;
  return keys.every((key) => running[key] === next[key]);
}

/**
 * A volume of 0 counts as given, since the test is for undefined.
 */
function hasVolume([{ option }]: [LocalAudioOptions]): boolean {
  return option?.captureVolume !== undefined;
}

/**
 * For `{ option: { captureVolume: 40 } }` nothing else is left and the answer is true. With `mute:
 * false` added it is false, because false is a wish too.
 */
function isVolumeAlone({ publish, mute, option }: LocalAudioOptions): boolean {
  const { captureVolume: _volume, ...others } = option ?? {};
  return [publish, mute, ...Object.values(others)].every((wish) => wish === undefined);
}

/** The parts are kept apart, so that no user ID can look like another group. */
function getVideoGroup([{ userId, streamType }]: [StopRemoteVideoOptions, ...unknown[]]): string {
  // User "u1" gets "remote-video|u1|main" and "remote-video|u1|sub", so the two pictures of one
  // user don't wait for each other, while start, update and stop of one picture do.
  return `remote-video|${userId}|${streamType}`;
}

function getVideoName([{ userId, streamType }]: [StopRemoteVideoOptions]): string {
  return `${userId}_${streamType}`;
}

/** Everybody's voice has no turn of its own: each user's has. */
function getAudioGroup([{ userId }]: [{ userId: string }, ...unknown[]]): string {
  return userId === "*" ? "" : `remote-audio|${userId}`;
}

function limitMessages<Arguments extends unknown[]>(
  getSize: (...args: Arguments) => number,
): MethodWrapper<QVMR, Arguments> {
  return (name, method) => {
    // Made once per wrapped method, not per call, so that the limiter can count across calls; SEI
    // and custom messages have one each.
    const limited = callFrequencyLimit(name, method, {
      timesInSecond: MESSAGES_PER_SECOND,
      maxSizeInSecond: MESSAGE_BYTES_PER_SECOND,
      getSize,
    });
    return function (...args) {
      try {
        limited.apply(this, args);
      } catch (error) {
        // A `CoreRtcError` from the limiter or from the method itself reaches the caller as
        // INVALID_OPERATION, whatever code it had; other errors pass unchanged. Just what is
        // thrown synchronously is caught, and the method's result isn't handed back.
        if (!(error instanceof CoreRtcError)) throw error;
        const { originMessage: message } = error;
        throw new RtcError({ code: ErrorCode.INVALID_OPERATION, message, fnName: name });
      }
    };
  };
}
