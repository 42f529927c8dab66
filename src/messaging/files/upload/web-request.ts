const SCHEME_AND_HOST = /^https?:\/\/[^/]*/;
const OK = 200;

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
function put(url: string, file: Blob, onProgress: ProgressListener): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open("PUT", url);
    request.responseType = "text";
    request.upload.addEventListener("progress", ({ loaded, total }) =>
      onProgress(Math.min(100, Math.floor((100 * loaded) / total)) / 100),
    );
    request.addEventListener("load", () => {
      const { status, responseText } = request;
      if (status === OK) resolve();
      else reject(new UploadHttpError(status, responseText, request.getResponseHeader("date")));
    });
    request.addEventListener("error", () => reject(new UploadHttpError(0)));
    request.addEventListener("abort", () => reject(new UploadHttpError(0)));
    request.send(file);
  });
}
