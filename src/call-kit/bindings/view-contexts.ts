import { inject, provide, ref, type Ref, shallowRef } from "vue";

import {
  type CallMediaType,
  type CallRole,
  type CallStatus,
  CallViewContextKey,
} from "../constants.ts";
import type { Translate } from "../languages/text-lookup.ts";
import type { CustomUIConfig } from "../store/call-state.ts";
import type { CallUserInfo } from "../store/call-user-info.ts";
import { useCallStore } from "./use-call-store.ts";

type Shared<Value> = Readonly<Ref<Value>>;

export interface CallInfo {
  readonly callStatus: Shared<CallStatus>;
  readonly callRole: Shared<CallRole>;
  readonly callType: Shared<CallMediaType>;
  readonly isGroupCall: Shared<boolean>;
  readonly isMuteSpeaker: Shared<boolean>;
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
export function provideCallContexts(): void {
  const state = useCallStore(
    "callStatus",
    "callRole",
    "callMediaType",
    "isGroup",
    "isMuteSpeaker",
    "enableVirtualBackground",
    "isShowEnableVirtualBackground",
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
    enableVirtualBackground: state.enableVirtualBackground,
    isShowEnableVirtualBackground: state.isShowEnableVirtualBackground,
  });
  provide<CallUsers>(CallViewContextKey.UserInfoExcludeVolume, {
    localUserInfoExcludeVolume: state.localUserInfoExcludeVolume,
    remoteUserListExcludeVolume: state.remoteUserInfoExcludeVolumeList,
  });
  provide(CallViewContextKey.CustomUIConfig, state.customUIConfig);
  provide(CallViewContextKey.Translate, state.translate);
}

export function useCallInfo(): CallInfo {
  return requireContext(CallViewContextKey.CallInfo);
}

export function useUserInfoExcludeVolume(): CallUsers {
  return requireContext(CallViewContextKey.UserInfoExcludeVolume);
}

export function useCustomUIConfig(): Shared<CustomUIConfig> {
  return requireContext(CallViewContextKey.CustomUIConfig);
}

export function useTranslate(): Shared<Translate> {
  return inject(CallViewContextKey.Translate, () => shallowRef(() => ""), true);
}

/** Only group calls fold their buttons. */
export function useButtonPanelState(): Ref<PanelStatus> {
  return inject(CallViewContextKey.ButtonPanel, () => ref<PanelStatus>("open"), true);
}

/** The tile of a group call that is shown large. */
export function useFocus(): Shared<number | null> {
  return inject(CallViewContextKey.Focus, () => ref(null), true);
}

export function useIsClickable(): Shared<boolean> {
  return requireContext(CallViewContextKey.IsClickable);
}

export function usePopover(): Ref<PopoverName> {
  return requireContext(CallViewContextKey.Popover);
}

function requireContext<Context>(key: string): Context {
  const context = inject<Context>(key);
  if (!context) throw new Error(`No view around this one provides "${key}".`);
  return context;
}
