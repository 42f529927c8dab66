/** The constants that plug-ins are given: their `core.constants` is all that stands here. */
export * from "../base/constants.ts";
export {
  getRetryCount,
  setRetryCount,
  SIGNAL_RECONNECTION_COUNT,
  SUBSCRIBE_SMALL_RETRY_COUNT,
} from "../room/connection-rules.ts";
