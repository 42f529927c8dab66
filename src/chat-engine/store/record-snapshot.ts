type AnyRecord = Readonly<Record<string, unknown>>;

/**
 * The values of a record and of the records in it. The messaging client changes its records in place; this
 * tells which of them it has changed.
 */
export function takeSnapshot(record: object): unknown[] {
  const snapshot: unknown[] = [];
  for (const name in record) {
    const value = (record as AnyRecord)[name];
    snapshot.push(value);
    if (!isObject(value)) continue;
    for (const innerName in value) snapshot.push(value[innerName]);
  }
  return snapshot;
}

/** Runs for every conversation with each message: no lists are made here. */
export function isUnchanged(record: object, snapshot: readonly unknown[]): boolean {
  let position = 0;
  for (const name in record) {
    const value = (record as AnyRecord)[name];
    if (value !== snapshot[position++]) return false;
    if (!isObject(value)) continue;
    for (const innerName in value) if (value[innerName] !== snapshot[position++]) return false;
  }
  return position === snapshot.length;
}

function isObject(value: unknown): value is AnyRecord {
  return typeof value === "object" && value !== null;
}
