/** Copies a record of the messaging client onto a display model, without the client's own fields ("_…"). */
export function copyPublicFields(record: object, model: object): void {
  const source = record as Record<string, unknown>;
  const target = model as Record<string, unknown>;
  for (const name of Object.keys(source)) {
    if (!name.startsWith("_")) target[name] = source[name];
  }
}
