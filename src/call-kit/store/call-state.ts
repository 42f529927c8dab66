import {
  type CallButtonState,
  CallCameraPosition,
  type CallFeatureButton,
  type CallKitLanguage,
  CallLayoutMode,
  CallMediaType,
  CallRole,
  CallRoomIdType,
  CallStatus,
  CallVideoDisplayMode,
  CallVideoResolution,
  LOCAL_VIDEO,
} from "../constants.ts";
import type { TextKey, TextRequest, Translate } from "../languages/text-lookup.ts";
import { type CallUserInfo, createUserInfo } from "./call-user-info.ts";

/** All that the call screens watch. */
export interface CallState {
  callStatus: CallStatus;
  callRole: CallRole;
  callMediaType: CallMediaType;
  localUserInfo: CallUserInfo;
  /** The same as `localUserInfo`, for those who needn't hear of every new volume. */
  localUserInfoExcludeVolume: CallUserInfo;
  remoteUserInfoList: readonly CallUserInfo[];
  remoteUserInfoExcludeVolumeList: readonly CallUserInfo[];
  /** Who has invited the user. */
  callerUserInfo: CallerUserInfo;
  isGroup: boolean;
  /** Since the connection, such as "00:01:05". */
  callDuration: string;
  /** What the call view says below the picture; empty for nothing. */
  callTips: CallTip;
  toastInfo: CallToast;
  /** The service has no room for pictures of the user and for the user. */
  isSoundAlone: boolean;
  isMinimized: boolean;
  /** Whether the call view may be minimised. */
  enableFloatWindow: boolean;
  bigScreenUserId: string;
  language: CallKitLanguage;
  /** The engine has taken the call. */
  isClickable: boolean;
  displayMode: CallVideoDisplayMode;
  videoResolution: CallVideoResolution;
  isMuteSpeaker: boolean;
  /** Shows how to allow camera and microphone. */
  SHOW_PERMISSION_TIP: boolean;
  NetWorkStatus: readonly NetworkQuality[];
  groupID: string;
  roomID: number | string;
  roomIdType: CallRoomIdType;
  /** The user picker of a group call is open. */
  showSelectUser: boolean;
  /** Whether the button that blurs the background is offered. */
  isShowEnableVirtualBackground: boolean;
  enableVirtualBackground: boolean;
  isForceUseV2API: boolean;
  deviceList: CallDevices;
  cameraPosition: CallCameraPosition;
  customUIConfig: CustomUIConfig;
  /** The text for a key, in the language in use. Replaced when the language changes. */
  translate: Translate;
}

export type CallStoreKey = keyof CallState;

export type CallerUserInfo = Pick<CallUserInfo, "userId" | "nick" | "avatar" | "displayUserInfo">;

export type CallTip = TextKey | "" | { readonly text: TextKey; readonly duration: number };

export interface CallToast {
  /** Missing until there is something to say. */
  readonly content?: TextKey | TextRequest;
  readonly type?: "error";
}

export interface NetworkQuality {
  readonly userId: string;
  /** From 1, excellent, to 6, disconnected; 0 when unknown. */
  readonly quality: number;
}

export interface CallDevice {
  readonly deviceId?: string;
  readonly deviceName?: string;
}

export interface CallDevices {
  readonly cameraList: readonly CallDevice[];
  readonly microphoneList: readonly CallDevice[];
  /** Missing until speakers are reported for the first time. */
  readonly speakerList?: readonly CallDevice[];
  readonly currentCamera: CallDevice;
  readonly currentMicrophone: CallDevice;
  readonly currentSpeaker?: CallDevice;
}

export interface CustomUIConfig {
  readonly button: {
    readonly [Name in CallFeatureButton]?: {
      /** False hides the button. */
      readonly show?: boolean;
      /** How the button begins a call. */
      readonly state?: CallButtonState;
    };
  };
  /** Pictures behind the views, by user ID. */
  readonly viewBackground: ReadonlyMap<string, string>;
  readonly layoutMode: CallLayoutMode;
}

/** Makes new lists and records each time, so that no change reaches the defaults. */
export function createCallState(language: CallKitLanguage, translate: Translate): CallState {
  return {
    callStatus: CallStatus.IDLE,
    callRole: CallRole.UNKNOWN,
    callMediaType: CallMediaType.UNKNOWN,
    localUserInfo: createUserInfo("", LOCAL_VIDEO),
    localUserInfoExcludeVolume: createUserInfo("", LOCAL_VIDEO),
    remoteUserInfoList: [],
    remoteUserInfoExcludeVolumeList: [],
    callerUserInfo: createUserInfo(""),
    isGroup: false,
    callDuration: "00:00:00",
    callTips: "",
    toastInfo: {},
    isSoundAlone: false,
    isMinimized: false,
    enableFloatWindow: false,
    bigScreenUserId: "",
    language,
    isClickable: false,
    displayMode: CallVideoDisplayMode.COVER,
    videoResolution: CallVideoResolution.RESOLUTION_720P,
    isMuteSpeaker: false,
    SHOW_PERMISSION_TIP: false,
    NetWorkStatus: [],
    groupID: "",
    roomID: 0,
    roomIdType: CallRoomIdType.UNKNOWN,
    showSelectUser: false,
    isShowEnableVirtualBackground: false,
    enableVirtualBackground: false,
    isForceUseV2API: false,
    deviceList: { cameraList: [], microphoneList: [], currentCamera: {}, currentMicrophone: {} },
    cameraPosition: CallCameraPosition.FRONT,
    customUIConfig: {
      button: {},
      viewBackground: new Map(),
      layoutMode: CallLayoutMode.RemoteInLargeView,
    },
    translate,
  };
}
