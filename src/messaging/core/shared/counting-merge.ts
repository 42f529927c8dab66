import { isSafeKey } from "../utils/safe-keys.ts";
import { isObject } from "../utils/value-kinds.ts";

/**
 * Lays the source's fields over the target's and answers how many changed. Values that are left out never
 * replace known ones: a service's answer may be full of empty fields.
 */
export function deepMerge(
  target: unknown,
  source: unknown,
  ignoredKeys: readonly string[] = [],
  ignoredValues: readonly unknown[] = [],
): number {
  if (!isObject(target) || !isObject(source)) return 0;

  const fields = target as Record<string, unknown>;
  let changeCount = 0;
  for (const [key, value] of Object.entries(source)) {
    if (value === undefined || ignoredKeys.includes(key) || !isSafeKey(key)) continue;

    const known = fields[key];
    if (isObject(known) && isObject(value)) {
      changeCount += deepMerge(known, value, ignoredKeys, ignoredValues);
    } else if (!ignoredValues.includes(value) && !Object.is(known, value)) {
      fields[key] = value;
      changeCount++;
    }
  }
  return changeCount;
}
