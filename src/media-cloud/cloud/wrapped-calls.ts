import type { QVMRCloudLogger } from "./logger.ts";

/** Failures are told as `onError`, or given back to the caller. */
export type FailureWay = "told" | "thrown" | "told and thrown";

interface Owner {
  readonly _logger: QVMRCloudLogger;
  _reportFailure(error: unknown, method: string): void;
}

type Method = (...args: unknown[]) => Promise<unknown>;

/** Writes each call of these methods to the log, and brings its failures on their way. */
export function wrapCalls<Cloud extends Owner>(
  prototype: Cloud,
  ways: { readonly [Name in keyof Cloud]?: FailureWay },
): void {
  for (const [name, way] of Object.entries(ways) as [string, FailureWay][]) {
    const method = Reflect.get(prototype, name) as Method;
    const wrapped = async function (this: Cloud, ...args: unknown[]) {
      this._logger.info(name, ...args);
      try {
        return await method.apply(this, args);
      } catch (error) {
        if (way === "thrown") this._logger.error(`${name} fail:`, error);
        else this._reportFailure(error, name);
        if (way !== "told") throw error;
        return undefined;
      }
    };
    Reflect.set(prototype, name, wrapped);
  }
}
