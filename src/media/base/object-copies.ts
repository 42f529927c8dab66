import { isPlainObject } from "./value-types.ts";

const CLASS_MEMBERS: ReadonlySet<PropertyKey> = new Set(["constructor", "prototype", "name"]);

/** Copies lists and plain records at every level; everything else, such as an element or a media track, is shared. */
export function deepClone<Value>(value: Value): Value {
  return copy(value, new Map()) as Value;
}

/** Merges the source into the target, descending into plain records. What is undefined changes nothing. Answers the target. */
export function deepMerge<Target extends object, Source extends object>(
  target: Target,
  source: Source,
): Target & Source {
  for (const key of Reflect.ownKeys(source)) {
    const value: unknown = Reflect.get(source, key);
    if (value === undefined) continue;
    const present: unknown = Object.hasOwn(target, key) ? Reflect.get(target, key) : undefined;
    const merged =
      isPlainObject(value) && isPlainObject(present) ? deepMerge(present, value) : value;
    define(target, key, merged);
  }
  return target as Target & Source;
}

/** Gives the target all own members of the source, accessors included, but not what describes a class itself. */
export function copyProperties<Target extends object>(target: Target, source: object): Target {
  for (const key of Reflect.ownKeys(source)) {
    const member = Object.getOwnPropertyDescriptor(source, key);
    if (member && !CLASS_MEMBERS.has(key)) Object.defineProperty(target, key, member);
  }
  return target;
}

function copy(value: unknown, copies: Map<unknown, unknown>): unknown {
  if (!Array.isArray(value) && !isPlainObject(value)) return value;
  if (copies.has(value)) return copies.get(value);

  const result = Array.isArray(value) ? [] : {};
  copies.set(value, result);
  for (const key of Reflect.ownKeys(value)) {
    if (Object.prototype.propertyIsEnumerable.call(value, key)) {
      define(result, key, copy(Reflect.get(value, key), copies));
    }
  }
  return result;
}

/** An assignment to "__proto__" would change what the record is. */
function define(target: object, key: PropertyKey, value: unknown): void {
  Object.defineProperty(target, key, {
    value,
    configurable: true,
    enumerable: true,
    writable: true,
  });
}
