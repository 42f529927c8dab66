import { startCallKit } from "#call-kit";
import { showToast, ToastType } from "#QEPKit";
import { type Component, h, nextTick } from "vue";

import { translate } from "../languages/translate.ts";
import { provideCallEnd } from "../messaging-login/index.ts";
import { callSeat } from "./call-seat.ts";

/** From now on the user can call and be called. What calls need is loaded when the page has time. */
export function startCalls(): void {
  const leaveCalls = startCallKit(showCallKit, tellNotReady);

  async function showCallKit(callKit: Component): Promise<void> {
    const [{ default: CallPlace }, { callView }] = await Promise.all([
      import("./CallPlace.vue"),
      import("./call-view.ts"),
    ]);
    provideCallEnd(async () => {
      if (callView.isShown) await leaveCalls();
    });
    callSeat.value ??= () => h(CallPlace, { callKit });
    await nextTick();
  }
}

function tellNotReady(): void {
  const message = translate("QEPConversation.网络异常，请您检查网络设置");
  showToast({ message, type: ToastType.ERROR });
}
