import { isSafeKey } from "../utils/safe-keys.ts";

/** Copies a request's data without fields that have no value. */
export function filterProtocolDataInvalidFields(data: unknown): unknown {
  if (typeof data !== "object" || data === null) return data;
  if (Array.isArray(data)) return cleanList(data);

  return Object.fromEntries(
    Object.entries(data)
      .filter(([key, value]) => isSafeKey(key) && hasValue(value))
      .map(([key, value]) => [key, filterProtocolDataInvalidFields(value)]),
  );
}

/** An empty place keeps the places behind it where they are; at the end of the list nothing needs it. */
function cleanList(list: readonly unknown[]): unknown[] {
  const copy: unknown[] = [];
  list.forEach((value, index) => {
    if (hasValue(value)) copy[index] = filterProtocolDataInvalidFields(value);
  });
  return copy;
}

function hasValue(value: unknown): boolean {
  return value !== null && value !== undefined;
}
