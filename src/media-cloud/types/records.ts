import {
  QVMRMixInputType,
  QVMRQosControlMode,
  QVMRQuality,
  QVMRRoleType,
  QVMRScreenCaptureSourceType,
  QVMRTranscodingConfigMode,
  QVMRVideoFillMode,
  QVMRVideoMirrorType,
  QVMRVideoQosPreference,
  QVMRVideoResolutionMode,
  QVMRVideoRotation,
  QVMRVideoStreamType,
} from "./enumerations.ts";
import { QVMRVideoResolution } from "./video-resolution.ts";

// The order of the arguments is a contract with the callers: places that mean nothing any more stay where they are.

/** How to enter a room. */
export class QVMRParams {
  constructor(
    public sdkAppId = 0,
    public userId = "",
    public userSig = "",
    public roomId = 0,
    public strRoomId = "",
    public role = QVMRRoleType.QVMRRoleAnchor,
    public privateMapKey: string | null = null,
    _unused?: unknown,
    public streamId: string | null = null,
    public userDefineRecordId: string | null = null,
    public frameWorkType = 30,
  ) {}
}

export class QVMRVideoEncParam {
  constructor(
    public videoResolution = QVMRVideoResolution.QVMRVideoResolution_640_360,
    public resMode = QVMRVideoResolutionMode.QVMRVideoResolutionModeLandscape,
    /** Frames a second. */
    public videoFps = 15,
    /** In kbps. */
    public videoBitrate = 550,
  ) {}
}

export class QVMRRenderParams {
  constructor(
    public rotation = QVMRVideoRotation.QVMRVideoRotation0,
    public fillMode = QVMRVideoFillMode.QVMRVideoFillMode_Fit,
    public mirrorType = QVMRVideoMirrorType.QVMRVideoMirrorType_Disable,
  ) {}
}

export class QVMRNetworkQosParam {
  constructor(
    public preference = QVMRVideoQosPreference.QVMRVideoQosPreferenceClear,
    public controlMode = QVMRQosControlMode.QVMRQosControlModeServer,
  ) {}
}

/** A camera, microphone or speaker. */
export class QVMRDeviceInfo {
  constructor(
    public deviceId = "",
    public deviceName = "",
    /** As the browser names it, such as "videoinput". */
    public kind = "",
    public label = "",
    public groupId = "",
  ) {}
}

/** How good somebody's network is. The user's own ID is empty. */
export class QVMRQualityInfo {
  constructor(
    public userId = "",
    public quality = QVMRQuality.QVMRQuality_Unknown,
  ) {}
}

export class QVMRVolumeInfo {
  constructor(
    public userId = "",
    public volume = 0,
  ) {}
}

/** What the room has measured of late. */
export class QVMRStatistics {
  constructor(
    public upLoss = 0,
    public downLoss = 0,
    _unused3?: unknown,
    _unused4?: unknown,
    public rtt = 0,
    public receivedBytes = 0,
    public sentBytes = 0,
    public localStatisticsArray: QVMRLocalStatistics[] = [],
    public localStatisticsArraySize = 0,
    public remoteStatisticsArray: QVMRRemoteStatistics[] = [],
    public remoteStatisticsArraySize = 0,
  ) {}
}

/** One of the user's own video streams, or the sound alone. */
export class QVMRLocalStatistics {
  constructor(
    public width = 0,
    public height = 0,
    public frameRate = 0,
    public videoBitrate = 0,
    _unused5?: unknown,
    public audioBitrate = 0,
    public streamType = QVMRVideoStreamType.QVMRVideoStreamTypeBig,
  ) {}
}

/** One of somebody else's video streams, or their sound alone. */
export class QVMRRemoteStatistics {
  constructor(
    public userId = "",
    _unused2?: unknown,
    public width = 0,
    public height = 0,
    public frameRate = 0,
    public videoBitrate = 0,
    _unused7?: unknown,
    public audioBitrate = 0,
    _unused9?: unknown,
    _unused10?: unknown,
    _unused11?: unknown,
    _unused12?: unknown,
    _unused13?: unknown,
    public streamType = QVMRVideoStreamType.QVMRVideoStreamTypeBig,
  ) {}
}

/** How the service is to mix several people into one stream. */
export class QVMRTranscodingConfig {
  /** Counted once, when the record is made. */
  mixUsersArraySize: number;

  constructor(
    public mode = QVMRTranscodingConfigMode.QVMRTranscodingConfigMode_Unknown,
    public appId = 0,
    public bizId = 0,
    public videoWidth = 0,
    public videoHeight = 0,
    public videoBitrate = 0,
    public videoFramerate = 15,
    public videoGOP = 2,
    public backgroundColor = 0,
    public backgroundImage = "",
    public audioSampleRate = 48_000,
    public audioBitrate = 64,
    public audioChannels = 1,
    public mixUsersArray: QVMRMixUser[] = [],
    public streamId = "",
  ) {
    this.mixUsersArraySize = mixUsersArray.length;
  }
}

/** Somebody's place in a mix. */
export class QVMRMixUser {
  constructor(
    public userId = "",
    public roomId = "",
    public rect: Rect | null = null,
    public zOrder = 0,
    public pureAudio = false,
    public streamType = QVMRVideoStreamType.QVMRVideoStreamTypeBig,
    public inputType = QVMRMixInputType.QVMRMixInputTypeUndefined,
    public renderMode = 0,
  ) {}
}

export class QVMRImageBuffer {
  constructor(
    public buffer = new ArrayBuffer(0),
    public length = 0,
    public width = 0,
    public height = 0,
  ) {}
}

/** A window or screen that could be shown to others. */
export class QVMRScreenCaptureSourceInfo {
  constructor(
    public type = QVMRScreenCaptureSourceType.QVMRScreenCaptureSourceTypeUnknown,
    public sourceId = "",
    public sourceName = "",
    public thumbBGRA = new QVMRImageBuffer(),
    public iconBGRA = new QVMRImageBuffer(),
    public isMinimizeWindow = false,
  ) {}
}

export class Rect {
  constructor(
    public left = 0,
    public top = 0,
    public right = 0,
    public bottom = 0,
  ) {}
}

export class QVMRScreenCaptureProperty {
  constructor(
    public enableCaptureMouse = true,
    public enableHighLight = true,
    public enableHighPerformance = true,
    public highLightColor = 0,
    public highLightWidth = 0,
    public enableCaptureChildWindow = false,
  ) {}
}
