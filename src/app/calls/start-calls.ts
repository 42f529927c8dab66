import { startCallKit } from "#call-kit";
import { h, nextTick } from "vue";

import { callSeat } from "./call-seat.ts";

/** From now on the user can call and be called. What calls need is loaded when the page has time. */
export function startCalls(): void {
  startCallKit(async (callKit) => {
    const { default: CallPlace } = await import("./CallPlace.vue");
    callSeat.value ??= () => h(CallPlace, { callKit });
    await nextTick();
  });
}
