/** Places, answers and ends calls. */
export { type CallEventContents, QEPCallEvent, type ReceivedCall } from "./call-core/events.ts";
export {
  type CallMediaType,
  QEPCallCameraPosition,
  QEPCallType,
  QEPErrorCode,
  QEPVideoQuality,
} from "./call-core/values.ts";
export { CallEngineErrorCode } from "./errors/error-codes.ts";
