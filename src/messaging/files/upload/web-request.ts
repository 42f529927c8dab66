const SCHEME_AND_HOST = /^https?:\/\/[^/]*/;
const OK = 200;

const MAX_STILLNESS_MS = 30_000;
/** On a slow line the last bytes are on their way for long after they have left the page. */
const MAX_WAIT_FOR_ANSWER_MS = 60_000;
/** Some uploads outlive a change of the network, and then go on at once. */
const MAX_STILLNESS_ON_NEW_NETWORK_MS = 5_000;

export type ProgressListener = (fraction: number) => void;

export interface UploadTarget {
  url: string;
  /** Another way to the same storage, if there is one. */
  readonly uploadIP: string;
}

/** The storage has not taken the file. */
export class UploadHttpError extends Error {
  constructor(
    /** The HTTP status; 0 when no answer came. */
    readonly code: number,
    readonly responseText = "",
    /** What the storage's clock says. */
    readonly date: string | null = null,
  ) {
    super(code === 0 ? "CORS blocked or network error" : JSON.stringify(responseText));
  }
}

/** Uploads over the storage's other address when it refuses at the first. The target then keeps that one. */
export async function putFile(
  target: UploadTarget,
  file: Blob,
  onProgress: ProgressListener,
): Promise<void> {
  try {
    await put(target.url, file, onProgress);
  } catch (error) {
    const { url, uploadIP } = target;
    const wasAnswered = error instanceof UploadHttpError && error.code !== 0;
    if (!wasAnswered || !uploadIP || url.includes(uploadIP)) throw error;

    target.url = url.replace(SCHEME_AND_HOST, () => `https://${uploadIP}`);
    await put(target.url, file, onProgress);
  }
}

/** Not by `fetch`, which says nothing of the progress of an upload. */
async function put(url: string, file: Blob, onProgress: ProgressListener): Promise<void> {
  const request = new XMLHttpRequest();
  request.open("PUT", url);
  request.responseType = "text";
  const stopWatching = abortWhenStill(request);
  try {
    await new Promise((resolve, reject) => {
      request.upload.addEventListener("progress", ({ loaded, total }) =>
        onProgress(Math.min(100, Math.floor((100 * loaded) / total)) / 100),
      );
      request.addEventListener("load", resolve);
      request.addEventListener("error", reject);
      request.addEventListener("abort", reject);
      request.send(file);
    });
  } catch {
    throw new UploadHttpError(0);
  } finally {
    stopWatching();
  }

  const { status, responseText } = request;
  if (status !== OK) {
    throw new UploadHttpError(status, responseText, request.getResponseHeader("date"));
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
