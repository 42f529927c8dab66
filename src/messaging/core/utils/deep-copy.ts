/** What the screens' change tracking writes onto the objects that it watches. */
const TRACKING_KEYS: readonly PropertyKey[] = [
  "__v_skip",
  "__v_isReactive",
  "__v_isReadonly",
  "__v_raw",
];

/** Copies deeply and keeps classes and accessors. What is referred to twice is copied once. */
export function deepCopyWithMethods<Value>(value: Value): Value {
  // A new map for each call, so two calls never share a copy.
  return copy(value, new Map()) as Value;
}

function copy(value: unknown, copies: Map<object, object>): unknown {
  if (typeof value !== "object" || value === null) return value;

  // Copies are recorded before their contents are visited. In an object that refers to itself, the
  // inner reference finds the unfinished copy here instead of recursing without end.
  const known = copies.get(value);
  if (known) return known;
  if (value instanceof Date) return remember(new Date(value));
  if (value instanceof RegExp) return remember(new RegExp(value.source, value.flags));
  if (value instanceof Map) {
    const map = remember(new Map<unknown, unknown>());
    // Keys are copied too, so an original object used as a key doesn't find its entry in the copy.
    value.forEach((item, key) => map.set(copy(key, copies), copy(item, copies)));
    return map;
  }
  if (value instanceof Set) {
    const set = remember(new Set<unknown>());
    value.forEach((item) => set.add(copy(item, copies)));
    return set;
  }

  // The prototype is shared and no constructor runs.
  const target = remember(
    Array.isArray(value) ? [] : (Object.create(Object.getPrototypeOf(value)) as object),
  );
  for (const key of Reflect.ownKeys(value)) {
    if (TRACKING_KEYS.includes(key)) continue;

    const property = Object.getOwnPropertyDescriptor(value, key) as PropertyDescriptor;
    // An accessor has no `value`: its getter isn't called but moves over as it is. Functions are
    // shared.
    if ("value" in property) property.value = copy(property.value, copies);
    Object.defineProperty(target, key, property);
  }
  return target;

  function remember<Copy extends object>(made: Copy): Copy {
    copies.set(value as object, made);
    return made;
  }
}
