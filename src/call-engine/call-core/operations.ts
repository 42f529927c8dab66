import type { QVMRVideoFillMode } from "#media-cloud";
import type { SendMessageOptions } from "#messaging";

import type { CallMediaType, CameraChoice, QEPVideoQuality } from "./values.ts";

/**
 * What the engine asks of the call core: each operation with its arguments. They travel as JSON, so what is missing is
 * null.
 */
export interface CallOperations {
  login: [sdkAppID: number, userID: string, userSig: string];
  logout: [];
  setSelfInfo: [nickName: string, avatar: string];

  call: [userID: string, type: CallMediaType, options: PlacingOptions];
  /** Like `calls`. */
  groupCall: CallOperations["calls"];
  /** The group ID is empty without a chat group. */
  calls: [
    groupID: string,
    userIDs: readonly string[],
    type: CallMediaType,
    options: PlacingOptions,
  ];
  inviteUser: [userIDs: readonly string[], options: InvitingOptions];
  accept: [];
  /** The caller hears it when the page can't take calls. */
  reject: [reason?: "insecurePage"];
  hangup: [];
  /** The user hasn't seen yet who calls, since a call was being prepared. */
  ringAgain: [];
  join: [callID: string];
  joinInGroupCall: [room: RoomChoice, groupID: string, type: CallMediaType];
  switchCallMediaType: [type: CallMediaType];

  openCamera: [camera: CameraChoice, viewID: string];
  closeCamera: [];
  switchCamera: [camera: CameraChoice];
  openMicrophone: [];
  closeMicrophone: [];
  startRemoteView: [userID: string, viewID: string];
  stopRemoteView: [userID: string];
  setVideoEncoderParams: [quality: QEPVideoQuality | null, fillMode: QVMRVideoFillMode | null];
  setVideoRenderParams: [userID: string, fillMode: QVMRVideoFillMode | null, rotation: number];

  callExperimentalAPI: [text: string];
  enableMultiDeviceAbility: [isEnabled: boolean];
  setLogLevel: [level: number];
}

export type CallOperation = keyof CallOperations;

/** An operation, followed by its arguments. */
export type CallRequest = {
  [Name in CallOperation]: [operation: Name, ...args: CallOperations[Name]];
}[CallOperation];

export interface InvitingOptions {
  /** In seconds. */
  readonly timeout?: number;
  readonly offline_push_info?: OfflinePushInfo;
  readonly user_data?: string;
}

/** What a phone shows of a call while the app is closed. */
export type OfflinePushInfo = NonNullable<SendMessageOptions["offlinePushInfo"]>;

export interface PlacingOptions extends InvitingOptions {
  readonly room_id?: RoomChoice;
}

/** The number counts, unless it is 0. With neither, the call gets a new room. */
export interface RoomChoice {
  readonly int_room_id: number;
  readonly str_room_id: string;
}
