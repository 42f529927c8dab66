export interface ByteRange {
  readonly start: number;
  readonly length: number;
}

/** "0-99", "100-" or "-100". Several ranges at once are not worth their trouble. */
const RANGE = /^bytes=(\d*)-(\d*)$/;

/** What part of a file a player asks for: undefined for all of it, "none" when the file is shorter. */
export function readByteRange(
  header: string | undefined,
  size: number,
): ByteRange | "none" | undefined {
  const [, first = "", last = ""] = RANGE.exec(header ?? "") ?? [];
  if (!first && !last) return undefined;

  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last) + 1, size) : size;
  if (first && last && Number(last) < start) return undefined;
  return start < end ? { start, length: end - start } : "none";
}
