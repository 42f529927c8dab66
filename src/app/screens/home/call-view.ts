import { markTaskDone } from "#QEPKit";
import { reactive } from "vue";

import { postponeUpdatesWhile } from "../../updates/update-check.ts";

/**
 * Where the call view stands. It is kept here and not by the home screen, which is made anew for another
 * language: a call goes on meanwhile.
 */
export const callView = reactive({ isShown: false, isMinimized: false });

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
