import { isPlainObject } from "./value-kinds.ts";

/** 0 is empty like nothing at all; a boolean never is. A function is empty when it declares no parameters. */
export function isEmpty(value: unknown): boolean {
  if (value === null || value === undefined || value === 0) return true;
  if (typeof value === "string" || typeof value === "function" || Array.isArray(value)) {
    return value.length === 0;
  }
  if (value instanceof Error) return value.message === "";
  if (value instanceof Map || value instanceof Set) return value.size === 0;
  if (typeof File !== "undefined" && value instanceof File) return value.size === 0;
  return isPlainObject(value) && Object.keys(value).length === 0;
}
