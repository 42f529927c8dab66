import { ErrorCode, ErrorCodeDictionary, RtcError } from "#media";

import { QVMRCloudErrorCode } from "../types/codes.ts";

interface DeviceCodes {
  readonly startFailed: number;
  readonly notAuthorized: number;
  readonly occupied: number;
  readonly constraintsUnsatisfied: number;
}

const CAMERA_CODES: DeviceCodes = {
  startFailed: QVMRCloudErrorCode.CameraStartFailed,
  notAuthorized: QVMRCloudErrorCode.CameraNotAuthorized,
  occupied: QVMRCloudErrorCode.CameraOccupied,
  constraintsUnsatisfied: QVMRCloudErrorCode.CameraConstraintsUnsatisfied,
};
const MICROPHONE_CODES: DeviceCodes = {
  startFailed: QVMRCloudErrorCode.MicrophoneStartFailed,
  notAuthorized: QVMRCloudErrorCode.MicrophoneNotAuthorized,
  occupied: QVMRCloudErrorCode.MicrophoneOccupied,
  constraintsUnsatisfied: QVMRCloudErrorCode.MicrophoneConstraintsUnsatisfied,
};

/** The media client only says that a device has failed; the called method tells which kind it was. */
const CODES_OF_CALLS: ReadonlyMap<string, DeviceCodes> = new Map([
  ["startLocalPreview", CAMERA_CODES],
  ["updateLocalView", CAMERA_CODES],
  ["muteLocalVideo", CAMERA_CODES],
  ["setVideoEncoderParam", CAMERA_CODES],
  ["setCurrentCameraDevice", CAMERA_CODES],
  ["switchCamera", CAMERA_CODES],
  ["setLocalRenderParams", CAMERA_CODES],
  ["enableSmallVideoStream", CAMERA_CODES],
  ["startCameraDeviceTest", CAMERA_CODES],
  ["startLocalAudio", MICROPHONE_CODES],
  ["muteLocalAudio", MICROPHONE_CODES],
  ["setAudioCaptureVolume", MICROPHONE_CODES],
  ["setCurrentMicDevice", MICROPHONE_CODES],
  ["startMicDeviceTest", MICROPHONE_CODES],
]);

/** These numbers of the media service are handed on, below zero. */
const TOLD_SERVER_CODE = /^70/;

/** The code under which callers of the media cloud know a failure. What has none keeps the media client's. */
export function toCloudCode(error: RtcError, calledMethod: string): number {
  const { code, extraCode } = error;
  const deviceCodes = CODES_OF_CALLS.get(calledMethod);
  switch (code) {
    case ErrorCode.DEVICE_ERROR:
      return (deviceCodes && pickDeviceCode(extraCode, deviceCodes)) ?? code;
    case ErrorCode.SERVER_ERROR:
      if (extraCode === -8) return QVMRCloudErrorCode.ServerCodeMinus8;
      return extraCode && TOLD_SERVER_CODE.test(String(extraCode)) ? -extraCode : code;
    case ErrorCode.INVALID_OPERATION:
    case ErrorCode.OPERATION_ABORT:
      return calledMethod === "enterRoom" && (isAbort(error) || isRepeated(error))
        ? QVMRCloudErrorCode.EnterRoomRepeated
        : code;
    case ErrorCode.UNKNOWN_ERROR:
      return deviceCodes?.startFailed ?? code;
    default:
      return code;
  }
}

/** Whether the media client refused because the call makes no sense at the moment, such as a second start. */
export function isAbort(error: unknown): boolean {
  return error instanceof RtcError && error.code === ErrorCode.OPERATION_ABORT;
}

export async function ignoreAbort(operation: Promise<unknown>): Promise<void> {
  try {
    await operation;
  } catch (error) {
    if (!isAbort(error)) throw error;
  }
}

/** What runs already only gets the new settings. Fails with an abort when it is being stopped. */
export async function startOrUpdate(
  start: () => Promise<unknown>,
  update: () => Promise<unknown>,
): Promise<void> {
  try {
    await start();
  } catch (error) {
    if (!isAbort(error)) throw error;
    await update();
  }
}

function isRepeated({ extraCode }: RtcError): boolean {
  return extraCode === ErrorCodeDictionary.INVALID_OPERATION_REPEAT_CALL;
}

function pickDeviceCode(extraCode: number | undefined, codes: DeviceCodes): number | undefined {
  switch (extraCode) {
    case ErrorCodeDictionary.DEVICE_NOT_ALLOWED_ERROR:
      return codes.notAuthorized;
    case ErrorCodeDictionary.DEVICE_NOT_READABLE_ERROR:
      return codes.occupied;
    case ErrorCodeDictionary.DEVICE_OVERCONSTRAINED_ERROR:
      return codes.constraintsUnsatisfied;
    case ErrorCodeDictionary.DEVICE_NOT_FOUND_ERROR:
    case ErrorCodeDictionary.DEVICE_INVALID_STATE_ERROR:
    case ErrorCodeDictionary.DEVICE_SECURITY_ERROR:
    case ErrorCodeDictionary.DEVICE_ABORT_ERROR:
    case ErrorCodeDictionary.CAMERA_RECOVER_FAILED:
    case ErrorCodeDictionary.MICROPHONE_RECOVER_FAILED:
      return codes.startFailed;
    default:
      return undefined;
  }
}
