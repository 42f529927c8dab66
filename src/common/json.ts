export type JsonRecord = Record<string, unknown>;

/** Reads a text from outside. Anything that is no JSON record gives undefined, never an error. */
export function parseRecord(text: unknown): JsonRecord | undefined {
  if (typeof text !== "string") return undefined;

  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
