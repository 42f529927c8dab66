const SECRET_FIELDS = new Set(["userSig", "privateMapKey", "credential", "reportToken"]);
const HIDDEN = "hided";

/** A replacer for `JSON.stringify`: secrets are hidden at any depth, and embedded media shrink to their type and length. */
export function hideSecretField(field: string, value: unknown): unknown {
  if (SECRET_FIELDS.has(field) && value !== undefined) return HIDDEN;
  // Consoles keep what they show, and a live track would keep its source.
  if (globalThis.MediaStreamTrack && value instanceof MediaStreamTrack)
    return `${value.kind} track ${value.label}`;
  return typeof value === "string" ? shortenDataAddress(value) : value;
}

/** The same for a value that is handed on as it is: plain records and lists are copied, all else is shared. */
export function hideSecrets(value: unknown): unknown {
  return copyWithoutSecrets("", value, new Map());
}

function copyWithoutSecrets(field: string, value: unknown, copies: Map<object, object>): unknown {
  const shown = hideSecretField(field, value);
  if (!isPlain(shown)) return shown;
  const known = copies.get(shown);
  if (known) return known;

  const copy: Record<string, unknown> | unknown[] = Array.isArray(shown) ? [] : {};
  copies.set(shown, copy);
  for (const [key, item] of Object.entries(shown)) {
    Reflect.set(copy, key, copyWithoutSecrets(key, item, copies));
  }
  return copy;
}

function isPlain(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  return Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype;
}

function shortenDataAddress(text: string): string {
  if (!text.startsWith("data:")) return text;
  return `${text.slice(0, text.search(/[;,]|$/))} (${text.length} characters)`;
}
