/**
 * Writes values as JSON text, replacing each item that JSON would drop or refuse before
 * `JSON.stringify` writes it. One set of objects already met is shared by the whole call, which
 * ends cycles.
 */
type Replacer = (this: unknown, key: string, value: unknown) => unknown;

/** JSON text of anything, for logs: what JSON can't say stands there as a text. */
export function safeStringify(
  value: unknown,
  replacer?: Replacer | null,
  indentation?: string | number,
): string {
  const met = new Set<object>();
  try {
    return JSON.stringify(
      value,
      function (this: unknown, key, item: unknown) {
        // The caller's replacer goes first; its result is then described like any other value.
        return describe(replacer ? replacer.call(this, key, item) : item, met);
      },
      indentation,
    );
  } catch (error) {
    // Still reached when a getter or a `toJSON` throws.
    console.error("Failed to stringify:", error);
    return "";
  }
}

function describe(value: unknown, met: Set<object>): unknown {
  switch (typeof value) {
    case "undefined":
      return "undefined";
    case "number":
      return Number.isFinite(value) ? value : String(value);
    case "function":
      return `[Function: ${value.name || "anonymous"}]`;
    case "symbol":
      return String(value);
    case "bigint":
      return `${value}n`;
    case "object":
      return value && describeObject(value, met);
    default:
      return value;
  }
}

function describeObject(value: object, met: Set<object>): unknown {
  if (met.has(value)) return "[Circular]";

  met.add(value);
  if (value instanceof Error) return { name: value.name, message: value.message };
  // `JSON.stringify` goes on into the returned object, so entries are described as well: a map
  // from "a" to 1n gives [["a","1n"]] as `value`.
  if (value instanceof Map) return { dataType: "Map", value: [...value] };
  if (value instanceof Set) return { dataType: "Set", value: [...value] };
  return value;
}
