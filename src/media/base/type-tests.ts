/*
 * Answers what kind of value a caller holds, often as a type guard that lets TypeScript narrow the
 * value. Nothing is stored, and broader checks build on simpler ones.
 */
import { isPlainObject } from "./value-types.ts";

export const isArray = Array.isArray;

export function isBoolean(value: unknown): value is boolean {
  return typeof value === "boolean";
}

export function isNumber(value: unknown): value is number {
  return typeof value === "number";
}

export function isString(value: unknown): value is string {
  return typeof value === "string";
}

export function isUndefined(value: unknown): value is undefined {
  return value === undefined;
}

export function isFunction(value: unknown): value is (...args: never[]) => unknown {
  return typeof value === "function";
}

/** Whether `new` can be used on it. */
export function isConstructor(value: unknown): boolean {
  // Arrow functions have no `prototype`, so they fail here although they are functions.
  return isFunction(value) && isObject(value.prototype);
}

export function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

export function isPromise(value: unknown): value is PromiseLike<unknown> {
  // An object with a `then` method is enough; it needn't be a native promise.
  return isObject(value) && "then" in value && isFunction(value.then);
}

/** Nothing, 0, and what has no content. */
export function isEmpty(value: unknown): boolean {
  if (value === undefined || value === null || value === 0) return true;
  // The `length` of a function counts its parameters, so `() => 1` is empty and `(a) => a` isn't.
  if (isString(value) || isArray(value) || isFunction(value)) return value.length === 0;
  if (value instanceof Error) return value.message === "";
  return isPlainObject(value) && Object.keys(value).length === 0;
}

export function isMediaStreamTrack(value: unknown): value is MediaStreamTrack {
  // The name is looked up first, because `instanceof` with an undeclared global throws a
  // ReferenceError.
  return "MediaStreamTrack" in globalThis && value instanceof MediaStreamTrack;
}

export function isRemoteTrack(track: { isRemote?: boolean }): boolean {
  return track.isRemote === true;
}

/** The name of a class. */
export function getConstructorName(value: unknown): string {
  return isFunction(value) ? value.name : "";
}
