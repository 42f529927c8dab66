import { COMPRESSED_FRAME_MARK, MAX_FRAME_BYTES } from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";

/** What a socket carries. */
export type Frame = string | ArrayBuffer;

/** Services compress with either of two headers; only gzip's begins so. */
const GZIP_FIRST_BYTE = 0x1f;

const MAX_BYTES_PER_CHARACTER = 3;

const COMPRESSED_TEXT_START = String.fromCharCode(...COMPRESSED_FRAME_MARK);

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

export function encodeFrame(text: string, isBinary: boolean): Frame {
  return isBinary ? encoder.encode(text).buffer : text;
}

/** The service takes no longer frame. */
export function isTooLong(text: string): boolean {
  return (
    text.length * MAX_BYTES_PER_CHARACTER > MAX_FRAME_BYTES &&
    encoder.encode(text).length > MAX_FRAME_BYTES
  );
}

/** Answers at once, except for a compressed frame. A damaged one gives an empty text. */
export function decodeFrame(frame: Frame): string | Promise<string> {
  if (typeof frame === "string") return frame;

  const text = decoder.decode(frame);
  return text.startsWith(COMPRESSED_TEXT_START)
    ? decompress(new Uint8Array(frame, COMPRESSED_FRAME_MARK.length))
    : text;
}

/** The service compresses large binary frames, which not every host can unpack. */
export function areBinaryFramesSupported(): boolean {
  return !ChatCore.store.get("instance")?.devMode && typeof DecompressionStream !== "undefined";
}

async function decompress(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const format = bytes[0] === GZIP_FIRST_BYTE ? "gzip" : "deflate";
  const { readable, writable } = new DecompressionStream(format);
  const writer = writable.getWriter();
  try {
    const [text] = await Promise.all([readText(readable), writer.write(bytes), writer.close()]);
    return text;
  } catch {
    return "";
  }
}

/** Piece by piece: a `Response` would take several tasks for it, and a slow page draws itself between two tasks. */
async function readText(stream: ReadableStream<Uint8Array>): Promise<string> {
  const reader = stream.getReader();
  const pieces = new TextDecoder();
  let text = "";
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return text;

    text += pieces.decode(value, { stream: true });
  }
}
