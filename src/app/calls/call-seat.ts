import { type Component, shallowRef } from "vue";

/**
 * What shows calls, once it has been loaded. It stands beside the screens and not in one of them: a call goes on while
 * they change.
 */
export const callSeat = shallowRef<Component>();
