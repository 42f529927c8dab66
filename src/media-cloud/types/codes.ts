/**
 * Why something with rooms or devices has failed. The numbers are none of the call engine's, which hands them on, and
 * negative, so that the result of an entry can be one of them.
 */
export enum QVMRCloudErrorCode {
  VirtualBackgroundError = -1006,
  CameraStartFailed = -2001,
  CameraNotAuthorized = -2002,
  CameraOccupied = -2003,
  CameraConstraintsUnsatisfied = -2004,
  MicrophoneStartFailed = -2011,
  MicrophoneNotAuthorized = -2012,
  MicrophoneOccupied = -2013,
  MicrophoneConstraintsUnsatisfied = -2014,
  ServerCodeMinus8 = -2021,
  /** The client is still in a room, or on its way into one. */
  EnterRoomRepeated = -2022,
  ParameterMissing = -2031,
  ScreenCaptureUnsupported = -2032,
}

/** What `onExitRoom` tells. */
export enum ExitRoomReason {
  /** The user has left. */
  exitRoom = 0,
  /** The service has removed the user. */
  banned = 1,
  roomDisband = 2,
}
