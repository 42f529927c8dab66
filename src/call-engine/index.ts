/** Places, answers and ends calls. */
import type { EngineEvents, EngineOptions, QEPCallEngine } from "./engine.ts";

export type { QVMRCloudErrorCode } from "#media-cloud";

export { QEPCallEvent, type ReceivedCall } from "./call-core/events.ts";
export type { OfflinePushInfo } from "./call-core/operations.ts";
export {
  type CallMediaType,
  QEPCallCameraPosition,
  QEPCallType,
  QEPErrorCode,
  QEPVideoQuality,
} from "./call-core/values.ts";
export { CallEngineErrorCode } from "./errors/error-codes.ts";
export type { EngineEvents, QEPCallEngine };

/** Loads the engine with its media client. Ends when calls can be placed. */
export async function createCallEngine(options: EngineOptions): Promise<QEPCallEngine> {
  const { createInstance } = await import("./start-up.ts");
  return createInstance(options);
}
