import type { ExitRoomReason } from "./codes.ts";
import type { QVMRDeviceState, QVMRDeviceType, QVMRVideoStreamType } from "./enumerations.ts";
import type { QVMRQualityInfo, QVMRStatistics, QVMRVolumeInfo } from "./records.ts";

/** What a `QVMRCloud` tells, each event with its arguments. */
export interface QVMRCloudEvents {
  /** The milliseconds that it took, or a negative code. */
  onEnterRoom(result: number): void;
  onExitRoom(reason: ExitRoomReason): void;
  onSwitchRole(code: number, message: string): void;
  onError(code: number, message: string): void;
  onWarning(warning: unknown): void;

  onRemoteUserEnterRoom(userID: string): void;
  onRemoteUserLeaveRoom(userID: string): void;
  onUserAudioAvailable(userID: string, isAvailable: boolean): void;
  /** The camera's picture. */
  onUserVideoAvailable(userID: string, isAvailable: boolean): void;
  /** The shared screen. */
  onUserSubStreamAvailable(userID: string, isAvailable: boolean): void;
  /** From 0 to 100; the user's own ID is empty. */
  onUserVoiceVolume(volumes: readonly QVMRVolumeInfo[], count: number): void;
  /** The service has no room for pictures of this user and for this user, or has it again. */
  onSoundAloneChanged(isSoundAlone: boolean): void;
  onNetworkQuality(local: QVMRQualityInfo, remotes: readonly QVMRQualityInfo[]): void;
  onStatistics(statistics: QVMRStatistics): void;
  /** The user ID is empty for the user's own sound. */
  onFirstAudioFrame(userID: string): void;
  onFirstVideoFrame(userID: string, stream: "main" | "sub", width: number, height: number): void;
  /** The browser wants a click before it plays. */
  onAutoPlayFailed(failure: unknown): void;
  onRecvSEIMsg(userID: string, text: string): void;
  onRecvCustomCmdMsg(userID: string, commandID: number, sequence: number, data: unknown): void;

  onCameraDidReady(): void;
  onMicDidReady(): void;
  onSendFirstLocalAudioFrame(): void;
  onSendFirstLocalVideoFrame(stream: QVMRVideoStreamType): void;
  onScreenCaptureStopped(reason: number): void;
  onSnapshotComplete(userID: string, stream: QVMRVideoStreamType, picture: unknown): void;
  onDeviceChange(deviceID: string, type: QVMRDeviceType, state: QVMRDeviceState): void;
  onTestMicVolume(volume: number): void;

  onConnectionLost(): void;
  onTryToReconnect(): void;
  onConnectionRecovery(): void;
}
