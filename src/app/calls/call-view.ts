/*
 * Writes the start, end and minimising of a call into the shared `callView`, and gives the update
 * check a condition that holds while a call is shown.
 */
import { markTaskDone } from "#QEPKit";

import { postponeUpdatesWhile } from "../updates/update-check.ts";
import { callView } from "./call-seat.ts";

postponeUpdatesWhile(() => callView.isShown);

/** What the call kit tells the app about calls. */
export const callCallbacks = {
  beforeCalling(): void {
    Object.assign(callView, { isShown: true, isMinimized: false });
    markTaskDone("call");
  },
  afterCalling(): void {
    Object.assign(callView, { isShown: false, isMinimized: false });
  },
  onMinimized(_previous: boolean, isMinimized: boolean): void {
    callView.isMinimized = isMinimized;
  },
};
