import { markTaskDone } from "#QEPKit";
import { reactive } from "vue";

import { postponeUpdatesWhile } from "../updates/update-check.ts";

/** Where the call view stands. */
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
