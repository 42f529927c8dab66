/** The text behind Base64 of UTF-8, empty for whatever is none. */
export function decodeBase64Text(encoded: string | undefined): string {
  const digits = (encoded ?? "").replace(/[^A-Za-z0-9+/]/g, "");
  if (digits.length % 4 === 1) return "";

  try {
    const bytes = Uint8Array.from(atob(digits), (character) => character.charCodeAt(0));
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (error) {
    console.warn(`A text in Base64 cannot be read: ${String(error)}`);
    return "";
  }
}
