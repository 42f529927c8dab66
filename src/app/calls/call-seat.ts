import { type Component, reactive, shallowRef } from "vue";

/**
 * What shows calls, once it has been loaded. It stands beside the screens and not in one of them: a call goes on while
 * they change.
 */
export const callSeat = shallowRef<Component>();

/** Where the call view stands. */
export const callView = reactive({ isShown: false, isMinimized: false, isRinging: false });
