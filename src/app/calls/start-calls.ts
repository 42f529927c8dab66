/*
 * Starts the call kit and connects it to the app. Once the kit hands over its component,
 * `showCallKit` ties its language to the page's, registers how to leave a call, and puts the view
 * into `callSeat`.
 */
import { type CallKitLanguage, startCallKit } from "#call-kit";
import { showToast, ToastType } from "#QEPKit";
import { type Component, h, nextTick, watch } from "vue";

import type { AppLanguage } from "../languages/app-texts.ts";
import { pageLanguage } from "../languages/page-language.ts";
import { translate } from "../languages/translate.ts";
import { provideCallEnd } from "../messaging-login/index.ts";
import { settings } from "../settings.ts";
import { callSeat, callView } from "./call-seat.ts";

const callLanguages: Record<AppLanguage, CallKitLanguage> = {
  zh: "zh-cn",
  zh_tw: "zh-cn",
  en: "en",
};

/** From now on the user can call and be called. What calls need is loaded when the page has time. */
export function startCalls(): void {
  const leaveCalls = startCallKit(showCallKit, tellNotReady, settings.callReportAddress);

  async function showCallKit(
    callKit: Component,
    setLanguage: (language: CallKitLanguage) => void,
  ): Promise<void> {
    // `immediate` sets the present language too, not just later changes.
    watch(pageLanguage, (language) => setLanguage(callLanguages[language]), { immediate: true });
    const { default: CallPlace } = await import("./CallPlace.vue");
    provideCallEnd(async () => {
      if (callView.isShown) await leaveCalls();
    });
    // Keeps a component that is already seated, so it isn't replaced if this runs again.
    callSeat.value ??= () => h(CallPlace, { callKit });
    // Lets Vue render the seat before the kit's wait ends.
    await nextTick();
  }
}

function tellNotReady(): void {
  const message = translate("QEPConversation.网络异常，请您检查网络设置");
  showToast({ message, type: ToastType.ERROR });
}
