/** What should be a text and is none counts as empty. */
export function readText(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Signs that turn the direction of reading would show "photo…gnp.exe" as "photoexe.png". */
export function readFileName(value: unknown): string {
  return readText(value).replace(/\p{Bidi_Control}/gu, "");
}

/** Some senders write numbers as texts. What is no number at all counts as absent. */
export function readNumber(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}
