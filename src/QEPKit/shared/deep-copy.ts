/**
 * Copies a record and the records inside it; the members of its lists, sets and maps stay the same
 * objects. A record that refers back to one around it keeps that reference, so the copy always ends.
 */
export function deepCopy<T>(value: T, met = new WeakMap<object, object>()): T {
  if (typeof value !== "object" || value === null) return value;

  const known = met.get(value);
  if (known) return known as T;

  const copy = Array.isArray(value) ? [] : Object.create(Object.getPrototypeOf(value));
  for (const key of Object.keys(value)) {
    copy[key] = copyMember(value, (value as Record<string, unknown>)[key], met);
  }
  return copy;
}

function copyMember(owner: object, member: unknown, met: WeakMap<object, object>): unknown {
  if (Array.isArray(member)) return [...member];
  if (member instanceof Set) return new Set(member);
  if (member instanceof Map) return new Map(member);

  met.set(owner, owner);
  return deepCopy(member, met);
}
