import { EngineErrorCode } from "./error-codes.ts";

type Method = (...args: unknown[]) => unknown;

/**
 * Makes public methods refuse their work until a login has started the services. A service's calls
 * of its own guarded methods are refused as well. Names that the target lacks are skipped.
 */
export function guardServiceMethods(
  engine: { readonly isInited: boolean },
  target: object,
  methodNames: readonly string[],
): void {
  const methods = target as Record<string, Method | undefined>;
  for (const name of methodNames) {
    const method = methods[name];
    if (typeof method !== "function") continue;

    methods[name] = (...args) =>
      engine.isInited ? method.apply(target, args) : Promise.reject(notInitialised(name));
  }
}

function notInitialised(methodName: string) {
  const { code, message } = EngineErrorCode.NOT_INIT;
  return { code, message: `${methodName} | ${message}` };
}
