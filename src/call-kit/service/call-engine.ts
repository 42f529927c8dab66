import type { CallEventContents, QEPCallEvent } from "#call-engine";
import type { QEPLogin } from "#chat-engine";

import type { CallCameraPosition, CallLogLevel, CallVideoResolution } from "../constants.ts";
import type { CallDevice, CallDevices } from "../store/call-state.ts";

/** The logged-in messaging client. */
export type ChatInstance = NonNullable<ReturnType<QEPLogin["getContext"]>["chat"]>;

/** What the call service asks of the call engine. */
export interface CallEngine {
  on<Name extends EngineEventName>(event: Name, handler: EngineEventHandlerOf<Name>): unknown;
  off<Name extends EngineEventName>(event: Name, handler: EngineEventHandlerOf<Name>): unknown;
  login(user: { userID: string; userSig: string }): Promise<unknown>;
  destroyInstance(): Promise<unknown>;

  calls(params: CallsParams): Promise<CallAnswer | undefined>;
  accept(): Promise<CallAnswer | undefined>;
  reject(): Promise<unknown>;
  hangup(): Promise<unknown>;
  join(params: { callId: string }): Promise<unknown>;
  inviteUser(params: InviteParams): Promise<unknown>;
  switchCallMediaType(type: number): Promise<CallAnswer | undefined>;

  openCamera(viewID: string, isFrontCamera?: boolean): Promise<unknown>;
  closeCamera(): Promise<unknown>;
  switchCamera(position: CallCameraPosition): Promise<unknown>;
  openMicrophone(): Promise<unknown>;
  closeMicrophone(): Promise<unknown>;
  startRemoteView(params: {
    userID: string;
    videoViewDomID: string;
    options: { objectFit: string };
  }): Promise<unknown>;
  setVideoQuality(resolution: CallVideoResolution): Promise<unknown>;
  setBlurBackground(level: number): Promise<unknown>;

  getDeviceList(device: string): Promise<readonly CallDevice[]>;
  switchDevice(device: { deviceType: string; deviceId: string }): Promise<unknown>;
  getDevicePermission(): { readonly audio: boolean; readonly video: boolean };
  getQVMRCloudInstance(): MediaCloud | null | undefined;
  getKov(): ChatInstance | undefined;

  setSelfInfo(profile: { nickName: string; avatar: string }): Promise<unknown>;
  setLogLevel(level: CallLogLevel): unknown;
}

/** What belongs to rooms and devices alone. */
export interface MediaCloud {
  muteAllRemoteAudio(isMuted: boolean): Promise<unknown>;
  on(event: "onError", handler: (code: number) => void): unknown;
  off(event: "onError", handler: (code: number) => void): unknown;
}

export interface CallsParams extends CallOptions {
  readonly userIDList: readonly string[];
  /** 1 voice, 2 video. */
  readonly type: 1 | 2;
  readonly chatGroupID?: string;
}

export interface InviteParams extends CallOptions {
  readonly userIDList: readonly string[];
}

interface CallOptions {
  /** In seconds. */
  readonly timeout?: number;
  readonly offlinePushInfo?: OfflinePushInfo;
  readonly userData?: string;
  /** Further options go to the call engine. */
  readonly [option: string]: unknown;
}

/** What a phone shows of a call while the app is closed. */
export interface OfflinePushInfo {
  readonly title?: string;
  readonly description?: string;
  readonly [field: string]: unknown;
}

export interface CallAnswer {
  readonly code: number;
  readonly data?: { readonly roomID?: number; readonly strRoomID?: string };
}

/** What comes with each event of the engine. */
export interface EngineEvents extends CallEventContents {
  readonly SDK_READY: object;
  readonly DEVICED_UPDATED: CallDevices;
}

export type EngineEventName = keyof EngineEvents & keyof typeof QEPCallEvent;
export type EngineEventHandlerOf<Name extends EngineEventName> = (
  contents: EngineEvents[Name],
) => unknown;
