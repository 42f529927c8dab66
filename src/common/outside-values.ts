/** What should be a text and is none counts as empty. */
export function readText(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Signs that turn the direction of reading would show "photo…gnp.exe" as "photoexe.png". */
export function readFileName(value: unknown): string {
  return readText(value).replace(/\p{Bidi_Control}/gu, "");
}

/**
 * How somebody or a group is called. Others' lines begin with it, so it turns them round no more than the name of a file
 * does; one of which nothing can be seen is none.
 */
export function readName(value: unknown): string {
  const name = readFileName(value).trim();
  return /[^\p{White_Space}\p{Default_Ignorable_Code_Point}\p{Cc}\u2800]/u.test(name) ? name : "";
}

/** Some senders write numbers as texts. What is no number at all counts as absent. */
export function readNumber(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}
