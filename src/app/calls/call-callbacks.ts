/*
 * Writes the call kit's events into the shared `callView`, which other parts watch, and gives the
 * reload logic a condition that holds while a call is shown.
 */
import { markTaskDone } from "#QEPKit";

import { postponeReloadsWhile } from "../reloads/reload-when-free.ts";
import { callView } from "./call-seat.ts";

postponeReloadsWhile(() => callView.isShown);

/** What the call kit tells the app about calls. */
export const callCallbacks = {
  beforeCalling(): void {
    Object.assign(callView, { isShown: true, isMinimized: false });
    markTaskDone("call");
  },
  statusChanged({ newStatus }: { readonly newStatus: string }): void {
    // Any status but "be-invited" ends the ringing.
    callView.isRinging = newStatus === "be-invited";
  },
  afterCalling(): void {
    Object.assign(callView, { isShown: false, isMinimized: false, isRinging: false });
  },
  onMinimized(_previous: boolean, isMinimized: boolean): void {
    callView.isMinimized = isMinimized;
  },
};
