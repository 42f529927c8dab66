export interface ByteRange {
  readonly start: number;
  readonly length: number;
}

/** "0-99", "100-" or "-100". Several ranges at once are not worth their trouble. */
const RANGE = /^bytes=(\d*)-(\d*)$/;

/** Some bytes of an upload, and how many the whole file has. */
export interface FilePiece extends ByteRange {
  readonly size: number;
}

const PIECE = /^bytes (\d+)-(\d+)\/(\d+)$/;

/** What a request brings of a file: all of it unless it says otherwise. Undefined when that can't be. */
export function readPiece(header: string | undefined, length: number): FilePiece | undefined {
  if (header === undefined) return { start: 0, length, size: length };

  const [start, last, size] = PIECE.exec(header)?.slice(1).map(Number) ?? [];
  const isWithin = start <= last && last < size;
  return isWithin && last - start + 1 === length ? { start, length, size } : undefined;
}

export function isLastPiece({ start, length, size }: FilePiece): boolean {
  return start + length === size;
}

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
