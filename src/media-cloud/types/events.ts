import type { ExitRoomReason } from "./codes.ts";
import type { QVMRDeviceState, QVMRDeviceType, QVMRVideoStreamType } from "./enumerations.ts";
import type { QVMRQualityInfo, QVMRStatistics, QVMRVolumeInfo } from "./records.ts";

/** What a `QVMRCloud` tells, each event with its arguments. */
export interface QVMRCloudEvents {
  /** The milliseconds that it took, or a negative code. */
  onEnterRoom: [result: number];
  onExitRoom: [reason: ExitRoomReason];
  onSwitchRole: [code: number, message: string];
  onError: [code: number, message: string];
  onWarning: [warning: unknown];

  onRemoteUserEnterRoom: [userID: string];
  onRemoteUserLeaveRoom: [userID: string];
  onUserAudioAvailable: [userID: string, isAvailable: boolean];
  /** The camera's picture. */
  onUserVideoAvailable: [userID: string, isAvailable: boolean];
  /** The shared screen. */
  onUserSubStreamAvailable: [userID: string, isAvailable: boolean];
  /** From 0 to 100; the user's own ID is empty. */
  onUserVoiceVolume: [volumes: readonly QVMRVolumeInfo[], count: number];
  /** The service has no room for pictures of this user and for this user, or has it again. */
  onSoundAloneChanged: [isSoundAlone: boolean];
  onNetworkQuality: [local: QVMRQualityInfo, remotes: readonly QVMRQualityInfo[]];
  onStatistics: [statistics: QVMRStatistics];
  /** The user ID is empty for the user's own sound. */
  onFirstAudioFrame: [userID: string];
  onFirstVideoFrame: [userID: string, stream: "main" | "sub", width: number, height: number];
  /** The browser wants a click before it plays. */
  onAutoPlayFailed: [failure: unknown];
  onRecvSEIMsg: [userID: string, text: string];
  onRecvCustomCmdMsg: [userID: string, commandID: number, sequence: number, data: unknown];

  onCameraDidReady: [];
  onMicDidReady: [];
  onSendFirstLocalAudioFrame: [];
  onSendFirstLocalVideoFrame: [stream: QVMRVideoStreamType];
  onScreenCaptureStopped: [reason: number];
  onSnapshotComplete: [userID: string, stream: QVMRVideoStreamType, picture: unknown];
  onDeviceChange: [deviceID: string, type: QVMRDeviceType, state: QVMRDeviceState];
  onTestMicVolume: [volume: number];

  onConnectionLost: [];
  onTryToReconnect: [];
  onConnectionRecovery: [];
}
