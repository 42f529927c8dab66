/** Answers the value that a JSON text holds; whatever is no such text, or holds nothing, comes back unchanged. */
export function JSONToObject(value: unknown): unknown {
  if (typeof value !== "string" || !value) return value;
  try {
    return JSON.parse(value) || value;
  } catch {
    return value;
  }
}
