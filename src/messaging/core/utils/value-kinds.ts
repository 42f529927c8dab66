/** The kind of a value in lower case: "string", "array", "null", "date", "asyncfunction". */
export function getType(value: unknown): string {
  // An array gives "[object Array]"; cutting 8 characters in front and the bracket behind leaves
  // "Array". `typeof` would answer "object" for arrays, dates and null alike.
  return Object.prototype.toString.call(value).slice(8, -1).toLowerCase();
}

export function isArray(value: unknown): value is unknown[] {
  return Array.isArray(value);
}

export function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (!isObject(value)) return false;

  // Arrays and class instances have another prototype and are refused, while `Object.create(null)`
  // passes.
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

export function isString(value: unknown): value is string {
  return typeof value === "string";
}

/** Also takes number objects. */
export function isNumber(value: unknown): value is number {
  // NaN is refused as a primitive, but `new Number(NaN)` passes.
  return value instanceof Number || (typeof value === "number" && !Number.isNaN(value));
}
