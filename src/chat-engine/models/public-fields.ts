/** Copies a record of the messaging client onto a display model, without the client's own fields ("_…"). */
export function copyPublicFields(record: object, model: object): void {
  const source = record as Record<string, unknown>;
  const target = model as Record<string, unknown>;
  // Fields at their usual value are not the record's own: they stand on its prototype.
  for (const name in source) {
    if (!name.startsWith("_")) target[name] = source[name];
  }
}
