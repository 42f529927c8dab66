/** Numbers that the engine's callers and the core agree on. */
export enum QEPErrorCode {
  ERR_FAILED = -1,
}

export enum QEPVideoQuality {
  kVideoQuality_540p = 1,
  kVideoQuality_720p = 2,
  kVideoQuality_1080p = 3,
}

export enum QEPCallCameraPosition {
  FRONT = 0,
  BACK = 1,
}

/** Which camera the core is asked for. */
export enum CameraChoice {
  ANY = -1,
  BACK = 0,
  FRONT = 1,
}

export enum FRAMEWORK {
  WEB = 1,
  MINI_PROGRAM = 2,
  ELECTRON = 3,
}

/** Voice or video, and what devices are asked for by. The spelling is known to callers. */
export const QEPCallType = {
  AUDIO_CALL: 1,
  VIDEO_CALL: 2,
  DEVCIED_CAMERA: "camera",
  DEVCIED_MICROPHONES: "microphones",
} as const;

export type CallMediaType = typeof QEPCallType.AUDIO_CALL | typeof QEPCallType.VIDEO_CALL;
