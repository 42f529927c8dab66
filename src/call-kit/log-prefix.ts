/** Begins every line that the call kit logs. */
export const LOG_PREFIX = "【CallService】";
