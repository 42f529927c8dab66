/** "null", "array", "object" for a record, else the lower-case name of what the value is. */
export function getValueType(value: unknown): string {
  return Object.prototype.toString.call(value).slice("[object ".length, -1).toLowerCase();
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;

  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
