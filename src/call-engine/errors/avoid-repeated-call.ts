import { getEngineModule } from "../services/engine-module.ts";
import { CallEngineErrorCode } from "./error-codes.ts";
import { QEPCallEngineError } from "./call-engine-error.ts";

/** By engine, the names of the operations that run. */
const running = new WeakMap<object, Set<string>>();

/** Runs an operation of an engine, unless the same one is under way there. */
export async function avoidRepeatedCall<Result>(
  engine: object,
  fnName: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const names = running.get(engine) ?? new Set();
  running.set(engine, names);
  if (names.has(fnName)) {
    reportFailure(`previous ${fnName}() is ongoing, please avoid repeated calls`);
    throw new QEPCallEngineError({ code: CallEngineErrorCode.ERROR_REQUEST_REPEATED, fnName });
  }

  names.add(fnName);
  try {
    return await operation();
  } catch (error) {
    reportFailure(error);
    throw error;
  } finally {
    names.delete(fnName);
  }
}

/** From now on each operation can begin anew, whatever still waits for the user or the network. */
export function forgetRunning(engine: object): void {
  running.delete(engine);
}

function reportFailure(error: unknown): void {
  getEngineModule().logger.error("avoidRepeatedCall.fail", { text: { error } });
}
