/** The numbers in which the callers of the media cloud speak. Some travel as JSON: they never change. */

export enum QVMRVideoStreamType {
  /**
   * Zero is a real stream here, and the default in the statistics records, so a truthiness test
   * would mistake it for a missing value.
   */
  QVMRVideoStreamTypeBig = 0,
  QVMRVideoStreamTypeSmall = 1,
  QVMRVideoStreamTypeSub = 2,
}

export enum QVMRVideoFillMode {
  QVMRVideoFillMode_Fill = 0,
  QVMRVideoFillMode_Fit = 1,
}

export enum QVMRVideoMirrorType {
  /**
   * The mixer's layout treats this like Enable; leaving the mirror out altogether passes on
   * undefined instead.
   */
  QVMRVideoMirrorType_Auto = 0,
  QVMRVideoMirrorType_Enable = 1,
  QVMRVideoMirrorType_Disable = 2,
}

export enum QVMRBeautyStyle {
  QVMRBeautyStyleSmooth = 0,
  QVMRBeautyStyleNature = 1,
}

/**
 * SCENE_NAMES needs an entry for each member: the two calls map to "rtc", the other two to "live".
 */
export enum QVMRAppScene {
  QVMRAppSceneVideoCall = 0,
  QVMRAppSceneLIVE = 1,
  QVMRAppSceneAudioCall = 2,
  QVMRAppSceneVoiceChatRoom = 3,
}

/**
 * Numbering starts at 20, so 0 is no role. ROLE_NAMES must cover each member.
 */
export enum QVMRRoleType {
  QVMRRoleAnchor = 20,
  QVMRRoleAudience = 21,
}

export enum QVMRAudioQuality {
  QVMRAudioQualitySpeech = 1,
  QVMRAudioQualityDefault = 2,
  QVMRAudioQualityMusic = 3,
}

export enum QVMRDeviceState {
  QVMRDeviceStateAdd = 0,
  QVMRDeviceStateRemove = 1,
  QVMRDeviceStateActive = 2,
}

export enum QVMRDeviceType {
  QVMRDeviceTypeUnknow = -1,
  QVMRDeviceTypeMic = 0,
  QVMRDeviceTypeSpeaker = 1,
  QVMRDeviceTypeCamera = 2,
}

/**
 * Counts quarter turns: the mixer's layout multiplies by 90, so 2 gives 180 degrees. The members
 * have to stay in this order without gaps.
 */
export enum QVMRVideoRotation {
  QVMRVideoRotation0 = 0,
  QVMRVideoRotation90 = 1,
  QVMRVideoRotation180 = 2,
  QVMRVideoRotation270 = 3,
}

/**
 * From 1 to 6 higher means worse, but 0 means not known, so it must be set apart before qualities
 * are compared.
 */
export enum QVMRQuality {
  QVMRQuality_Unknown = 0,
  QVMRQuality_Excellent = 1,
  QVMRQuality_Good = 2,
  QVMRQuality_Poor = 3,
  QVMRQuality_Bad = 4,
  QVMRQuality_Vbad = 5,
  QVMRQuality_Down = 6,
}

export enum QVMRVideoResolutionMode {
  QVMRVideoResolutionModeLandscape = 0,
  QVMRVideoResolutionModePortrait = 1,
}

export enum QVMRVideoQosPreference {
  QVMRVideoQosPreferenceSmooth = 1,
  QVMRVideoQosPreferenceClear = 2,
}

export enum QVMRQosControlMode {
  QVMRQosControlModeClient = 0,
  QVMRQosControlModeServer = 1,
}

/**
 * Severity rises with the number up to Fatal; None stands above them all.
 */
export enum QVMRLogLevel {
  QVMRLogLevelVerbose = 0,
  QVMRLogLevelDebug = 1,
  QVMRLogLevelInfo = 2,
  QVMRLogLevelWarn = 3,
  QVMRLogLevelError = 4,
  QVMRLogLevelFatal = 5,
  QVMRLogLevelNone = 6,
}

export enum QVMRScreenCaptureSourceType {
  QVMRScreenCaptureSourceTypeUnknown = -1,
  QVMRScreenCaptureSourceTypeWindow = 0,
  QVMRScreenCaptureSourceTypeScreen = 1,
  QVMRScreenCaptureSourceTypeCustom = 2,
}

/** Each mode has two names, and each name a number of its own. */
export enum QVMRTranscodingConfigMode {
  QVMRTranscodingConfigMode_Unknown = 0,
  QVMRTranscodingConfigMode_Manual = 1,
  QVMRTranscodingConfigMode_Template_PureAudio = 2,
  QVMRTranscodingConfigMode_Template_PresetLayout = 3,
  QVMRTranscodingConfigMode_Template_ScreenSharing = 4,
  /**
   * Each number from here on is its namesake's plus 5, as with Manual at 1 and 6. Code that
   * compares modes has to accept both.
   */
  QVMR_TranscodingConfigMode_Unknown = 5,
  QVMR_TranscodingConfigMode_Manual = 6,
  QVMR_TranscodingConfigMode_Template_PureAudio = 7,
  QVMR_TranscodingConfigMode_Template_PresetLayout = 8,
  QVMR_TranscodingConfigMode_Template_ScreenSharing = 9,
}

/**
 * QVMRMixUser starts out with Undefined, so an input type counts as chosen only from 1 upwards.
 */
export enum QVMRMixInputType {
  QVMRMixInputTypeUndefined = 0,
  QVMRMixInputTypeAudioVideo = 1,
  QVMRMixInputTypePureVideo = 2,
  QVMRMixInputTypePureAudio = 3,
}

export enum QVMRCameraCaptureMode {
  QVMRCameraResolutionStrategyAuto = 0,
  QVMRCameraResolutionStrategyPerformance = 1,
  QVMRCameraResolutionStrategyHighQuality = 2,
  QVMRCameraCaptureManual = 3,
}
