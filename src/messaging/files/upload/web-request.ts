const SCHEME_AND_HOST = /^https?:\/\/[^/]*/;
const OK = 200;
export const FORBIDDEN = 403;
/** In place of an HTTP status. */
export const LOST_CONNECTION = 0;

const MAX_STILLNESS_MS = 30_000;
/** On a slow line the last bytes are on their way for long after they have left the page. */
const MAX_WAIT_FOR_ANSWER_MS = 60_000;
/** Some uploads outlive a change of the network, and then go on at once. */
const MAX_STILLNESS_ON_NEW_NETWORK_MS = 5_000;

/**
 * Narrow lines take in far more than they carry at once, and whatever leaves later, such as a text, waits behind it. So
 * a piece lasts about a second there. Elsewhere that would only cost time.
 */
const PIECE_MS = 1000;
const PIECE_ON_WIDE_LINE_MS = 10_000;
const NARROW_BYTES_PER_MS = 250;
/** Smaller ones would wait longer for their answers than they travel. */
const SMALLEST_PIECE_BYTES = 32 * 1024;

export type ProgressListener = (fraction: number) => void;
type SentListener = (bytes: number) => void;

export interface UploadTarget {
  url: string;
  /** Another way to the same storage, if there is one. */
  readonly uploadIP: string;
  readonly takesPieces: boolean;
  /** So many bytes have come in pieces, and need not be sent again after a break. */
  arrived: number;
}

/** The storage has not taken the file. */
export class UploadHttpError extends Error {
  constructor(
    /** The HTTP status, or `LOST_CONNECTION`. */
    readonly code: number,
    readonly responseText = "",
    /** What the storage's clock says. */
    readonly date: string | null = null,
  ) {
    super(
      code === LOST_CONNECTION ? "CORS blocked or network error" : JSON.stringify(responseText),
    );
  }
}

/** Uploads over the storage's other address when it refuses at the first. The target then keeps that one. */
export async function putFile(
  target: UploadTarget,
  file: Blob,
  onProgress: ProgressListener,
): Promise<void> {
  const handleSent = (bytes: number) => onProgress(Math.floor((100 * bytes) / file.size) / 100);
  try {
    await (target.takesPieces
      ? putPieces(target, file, handleSent)
      : put(target.url, file, handleSent));
  } catch (error) {
    const { url, uploadIP } = target;
    const wasAnswered = error instanceof UploadHttpError && error.code !== LOST_CONNECTION;
    if (!wasAnswered || !uploadIP || url.includes(uploadIP)) throw error;

    target.url = url.replace(SCHEME_AND_HOST, () => `https://${uploadIP}`);
    await put(target.url, file, handleSent);
  }
}

async function putPieces(
  target: UploadTarget,
  file: Blob,
  handleSent: SentListener,
): Promise<void> {
  let length = SMALLEST_PIECE_BYTES;
  do {
    const start = target.arrived;
    const piece = file.slice(start, start + length, file.type);
    const end = start + piece.size;
    const range = `bytes ${start}-${end - 1}/${file.size}`;
    const startTime = performance.now();
    try {
      await put(target.url, piece, (bytes) => handleSent(start + bytes), range);
    } catch (error) {
      const isForgotten = start > 0 && error instanceof UploadHttpError && error.code === FORBIDDEN;
      if (!isForgotten) throw error;

      // The storage doesn't wait for ever: after a long break the file begins anew.
      target.arrived = 0;
      throw new UploadHttpError(LOST_CONNECTION);
    }
    target.arrived = end;

    const bytesPerMs = piece.size / (performance.now() - startTime);
    const pieceMs = bytesPerMs < NARROW_BYTES_PER_MS ? PIECE_MS : PIECE_ON_WIDE_LINE_MS;
    length = Math.max(SMALLEST_PIECE_BYTES, Math.round(bytesPerMs * pieceMs));
  } while (target.arrived < file.size);
}

/** Not by `fetch`, which says nothing of the progress of an upload. */
async function put(
  url: string,
  content: Blob,
  handleSent: SentListener,
  contentRange?: string,
): Promise<void> {
  const request = new XMLHttpRequest();
  request.open("PUT", url);
  if (contentRange) request.setRequestHeader("Content-Range", contentRange);
  request.responseType = "text";
  const stopWatching = abortWhenStill(request);
  try {
    await new Promise((resolve, reject) => {
      request.upload.addEventListener("progress", ({ loaded }) => handleSent(loaded));
      request.addEventListener("load", resolve);
      request.addEventListener("error", reject);
      request.addEventListener("abort", reject);
      request.send(content);
    });
  } catch {
    await expectReadable(content);
    throw new UploadHttpError(LOST_CONNECTION);
  } finally {
    stopWatching();
  }

  const { status, responseText } = request;
  if (status !== OK) {
    throw new UploadHttpError(status, responseText, request.getResponseHeader("date"));
  }
}

/** A file that has been changed or deleted since it was chosen fails like a lost line, and would be tried for ever. */
async function expectReadable(content: Blob): Promise<void> {
  try {
    await content.slice(0, 1).arrayBuffer();
  } catch (cause) {
    throw new Error("The file can't be read any more. Choose it again.", { cause });
  }
}

/** Ends an upload on a line that has gone silent, which nobody else would notice. */
function abortWhenStill(request: XMLHttpRequest): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const allow = (stillnessMs: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => request.abort(), stillnessMs);
  };
  const handleNewNetwork = () => allow(MAX_STILLNESS_ON_NEW_NETWORK_MS);

  allow(MAX_STILLNESS_MS);
  request.upload.addEventListener("progress", ({ loaded, total }) =>
    allow(loaded < total ? MAX_STILLNESS_MS : MAX_WAIT_FOR_ANSWER_MS),
  );
  globalThis.window?.addEventListener("online", handleNewNetwork);
  return () => {
    clearTimeout(timer);
    globalThis.window?.removeEventListener("online", handleNewNetwork);
  };
}
