import { createMD5 } from "hash-wasm";

const SLICE_BYTES = 10 * 1024 * 1024;
const TIME_LIMIT_MS = 2000;

/** The MD5 of the content, by which the storage knows a file again. Empty when that would take long, or fails. */
export async function digestOf(file: Blob): Promise<string> {
  const limit = AbortSignal.timeout(TIME_LIMIT_MS);
  const tooLate = new Promise<never>((_resolve, reject) => {
    limit.addEventListener("abort", () => reject(new Error("File hash generation timeout")));
  });
  try {
    return await Promise.race([digestSlices(file, limit), tooLate]);
  } catch (error) {
    console.warn(error);
    return "";
  }
}

async function digestSlices(file: Blob, limit: AbortSignal): Promise<string> {
  const hash = await createMD5();
  for (let start = 0; start < file.size && !limit.aborted; start += SLICE_BYTES) {
    const slice = await file.slice(start, start + SLICE_BYTES).arrayBuffer();
    hash.update(new Uint8Array(slice));
  }
  return hash.digest();
}
