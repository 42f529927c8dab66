import { computed, inject, provide, ref, type Ref, shallowRef } from "vue";

import {
  type CallMediaType,
  type CallRole,
  type CallStatus,
  CallViewContextKey,
} from "../constants.ts";
import type { Translate } from "../languages/text-lookup.ts";
import type { CallerUserInfo, CustomUIConfig } from "../store/call-state.ts";
import type { CallUserInfo } from "../store/call-user-info.ts";
import { useCallStore } from "./use-call-store.ts";

type Shared<Value> = Readonly<Ref<Value>>;

export interface CallInfo {
  readonly callStatus: Shared<CallStatus>;
  readonly callRole: Shared<CallRole>;
  readonly callType: Shared<CallMediaType>;
  readonly isGroupCall: Shared<boolean>;
  readonly isMuteSpeaker: Shared<boolean>;
  /** Whether the host lets the call fill the screen. */
  readonly allowedFullScreen: boolean;
  readonly enableVirtualBackground: Shared<boolean>;
  /** Whether the button that blurs the background is offered. */
  readonly isShowEnableVirtualBackground: Shared<boolean>;
}

/** The people in the call. Their volumes change too often to be told here. */
export interface CallUsers {
  readonly localUserInfoExcludeVolume: Shared<CallUserInfo>;
  readonly remoteUserListExcludeVolume: Shared<readonly CallUserInfo[]>;
}

export type PanelStatus = "open" | "close";
/** The button whose list of devices may show, or "close" once a list has done its work. */
export type PopoverName = "camera" | "microphone" | "speaker" | "close" | "";

/** The view around all others shares with them what they show of the call. */
export function provideCallContexts({ allowedFullScreen = false } = {}): void {
  const state = useCallStore(
    "callStatus",
    "callRole",
    "callMediaType",
    "isGroup",
    "isMinimized",
    "isMuteSpeaker",
    "enableVirtualBackground",
    "isShowEnableVirtualBackground",
    "callerUserInfo",
    "localUserInfoExcludeVolume",
    "remoteUserInfoExcludeVolumeList",
    "customUIConfig",
    "translate",
  );
  provide<CallInfo>(CallViewContextKey.CallInfo, {
    callStatus: state.callStatus,
    callRole: state.callRole,
    callType: state.callMediaType,
    isGroupCall: state.isGroup,
    isMuteSpeaker: state.isMuteSpeaker,
    allowedFullScreen,
    enableVirtualBackground: state.enableVirtualBackground,
    isShowEnableVirtualBackground: state.isShowEnableVirtualBackground,
  });
  provide(CallViewContextKey.CallerUserInfo, state.callerUserInfo);
  provide<CallUsers>(CallViewContextKey.UserInfoExcludeVolume, {
    localUserInfoExcludeVolume: state.localUserInfoExcludeVolume,
    remoteUserListExcludeVolume: state.remoteUserInfoExcludeVolumeList,
  });
  provide(CallViewContextKey.FloatWindow, state.isMinimized);
  provide(CallViewContextKey.CustomUIConfig, state.customUIConfig);
  provide(CallViewContextKey.Translate, state.translate);
}

export function useCallInfo(): CallInfo {
  return requireContext(CallViewContextKey.CallInfo);
}

/** Who has invited the user. */
export function useCallerUserInfo(): Shared<CallerUserInfo> {
  return requireContext(CallViewContextKey.CallerUserInfo);
}

export function useUserInfoExcludeVolume(): CallUsers {
  return requireContext(CallViewContextKey.UserInfoExcludeVolume);
}

/** Whether the call is minimised. */
export function useFloatWindow(): Shared<boolean> {
  return requireContext(CallViewContextKey.FloatWindow);
}

export function useCustomUIConfig(): Shared<CustomUIConfig> {
  return requireContext(CallViewContextKey.CustomUIConfig);
}

/** Pictures that the host has chosen to stand behind people, by user ID. */
export function useViewBackground(): Shared<CustomUIConfig["viewBackground"]> {
  const config = useCustomUIConfig();
  return computed(() => config.value.viewBackground);
}

export function useTranslate(): Shared<Translate> {
  return inject(CallViewContextKey.Translate, () => shallowRef(() => ""), true);
}

/** Only group calls fold their buttons. */
export function useButtonPanelState(): Ref<PanelStatus> {
  return inject(CallViewContextKey.ButtonPanel, () => ref<PanelStatus>("open"), true);
}

/** The tile of a group call that is shown large. */
export function useFocus(): Ref<number | null> {
  return inject(CallViewContextKey.Focus, () => ref(null), true);
}

export function usePopover(): Ref<PopoverName> {
  return requireContext(CallViewContextKey.Popover);
}

function requireContext<Context>(key: string): Context {
  const context = inject<Context>(key);
  if (!context) throw new Error(`No view around this one provides "${key}".`);
  return context;
}
