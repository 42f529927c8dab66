import { EngineErrorCode } from "./error-codes.ts";

type Method = (...args: never[]) => unknown;
type MethodName<Target> = {
  [Name in keyof Target]: Target[Name] extends Method ? Name : never;
}[keyof Target] &
  string;

/**
 * Makes public methods refuse their work until a login has started the services. A service's calls
 * of its own guarded methods are refused as well.
 */
export function guardServiceMethods<Target extends object>(
  engine: { readonly isInited: boolean },
  target: Target,
  methodNames: readonly MethodName<Target>[],
): void {
  const methods = target as Record<string, Method>;
  for (const name of methodNames) {
    const method = methods[name];
    methods[name] = (...args) =>
      engine.isInited ? method.apply(target, args) : Promise.reject(notInitialised(name));
  }
}

function notInitialised(methodName: string) {
  const { code, message } = EngineErrorCode.NOT_INIT;
  return { code, message: `${methodName} | ${message}` };
}
