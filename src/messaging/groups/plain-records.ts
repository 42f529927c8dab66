/**
 * Members choose the names of what they set and count. The record inherits nothing, so that "constructor" is there
 * only if somebody has set it.
 */
export function toRecord<Value>(
  entries: Iterable<readonly [string, Value]>,
): Record<string, Value> {
  return Object.assign(Object.create(null), Object.fromEntries(entries));
}

/** Without names all of the values are meant. */
export function pickValues<Value>(
  values: ReadonlyMap<string, Value>,
  names: readonly string[] = [],
): Record<string, Value> {
  const isWanted = ([name]: readonly [string, Value]) => names.length === 0 || names.includes(name);
  return toRecord([...values].filter(isWanted));
}
