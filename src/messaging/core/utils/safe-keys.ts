const UNSAFE_KEYS: readonly PropertyKey[] = ["__proto__", "constructor", "prototype"];

/** Copying a field under one of the other names would change what every object inherits. */
export function isSafeKey(key: PropertyKey): boolean {
  return !UNSAFE_KEYS.includes(key);
}
