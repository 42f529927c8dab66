/*
 * Turns a found host's file calls into the `MiniAppFiles` that the client works with. `take` reads
 * a picker's or recorder's answer into a `HostFile`, whose path then goes to `digest` and
 * `upload`. Measuring and digesting never reject on a host's failure but resolve with empty
 * values, and an upload resolves with whatever answer the host gave. Errors are thrown only where
 * a file can't be picked or has no storage key.
 */
import { isRecord, readNumber, readText } from "#common";

import { ChatError } from "../errors/chat-error.ts";
import type { FoundHost } from "./hosts.ts";
import type { HostFile, HostUpload, MiniAppFiles, UploadAnswer } from "./mini-app.ts";

/**
 * Five minutes. Only the host acts on it, since `upload` starts no timer of its own.
 */
const UPLOAD_TIME_LIMIT_MS = 300_000;

/** Files that a host keeps for as long as the mini-app runs. */
const TEMPORARY_FILE_STARTS = [
  "pimlofile://tmp_",
  "http://temp/",
  "cloud://temp-",
  "https://resource/",
  "alipayfile://tmp/",
  "http://tmp/",
  "swanfile://tmp_",
  "ttfile://tmp_",
  "/var/",
  "/tmp/",
  "tttemp://",
  "drubbfile://tmp_",
  "http://drubbtemp/",
];

/** `uploadFileType` in the words of Alipay. */
const ALIPAY_FILE_TYPES = new Map([
  [1, "image"],
  [2, "video"],
  [3, "audio"],
]);

/** An address as far as the first part of its path, and the key of the object in the storage. */
const STORED_OBJECT = /^https?:\/\/[^/]+\/(?:[^/?]*\/)?([^?]*)/;

/** What a host does with files, which mini-apps know by their paths. */
export function describeFiles({ api, isAlipay, isNativeApp, filePicker }: FoundHost): MiniAppFiles {
  return {
    isTemporary: (address) => TEMPORARY_FILE_STARTS.some((start) => address.startsWith(start)),

    take: takeHostFile,

    checkFilePicker() {
      if (isNativeApp) return;
      if (!filePicker) throw new ChatError({ message: "Unsupported mini app environment" });

      const { name, version } = filePicker;
      // A missing version becomes an empty text, which counts as 0 and so as too old.
      if (isOlder(api.getSystemInfoSync().SDKVersion ?? "", version)) {
        throw new ChatError({ message: `${name} requires SDK version ${version} or higher` });
      }
    },

    // A picture that can't be read measures 0 by 0, so callers have to take zero as unknown.
    measure: (src) =>
      new Promise((resolve) => {
        api.getImageInfo({
          src,
          success: ({ width, height }) => resolve({ width, height }),
          fail: () => resolve({ width: 0, height: 0 }),
        });
      }),

    digest: ({ path: filePath }) =>
      new Promise((resolve) => {
        const answer = {
          filePath,
          success: ({ digest = "" }) => resolve(digest),
          fail(error: unknown) {
            console.warn("The file has no digest:", error);
            resolve("");
          },
        };
        // The manager comes first and the direct call is the fallback; both take the same
        // `answer`, so the promise settles alike on either way.
        const manager = api.getFileSystemManager?.();
        if (manager) manager.getFileInfo(answer);
        else if (api.getFileInfo) api.getFileInfo(answer);
        else answer.fail("The host has no file system manager");
      }),

    upload(upload) {
      const isIOSApp = isNativeApp && api.getSystemInfoSync().platform?.toLowerCase() === "ios";
      // `createForm` runs before the promise is made: without a storage key `upload` throws at
      // once instead of rejecting. For Alipay, an `uploadFileType` outside the map leaves
      // `fileType` undefined.
      const fields = {
        filePath: upload.file.path,
        ...createForm(upload, isIOSApp),
        timeout: UPLOAD_TIME_LIMIT_MS,
        ...(isAlipay
          ? { fileName: "file", fileType: ALIPAY_FILE_TYPES.get(upload.uploadFileType) }
          : { name: "file" }),
      };
      return new Promise((resolve) => {
        // Hosts may report a finished HTTP exchange as a failure, so both callbacks resolve and
        // the caller judges by `status`, which is 0 when the host names none.
        const settle = (answer: object) => resolve(readAnswer(answer));
        const task = api.uploadFile({ ...fields, success: settle, fail: settle });
        // Percent becomes a fraction in whole hundredths: 42.7 is told as 0.42.
        task?.onProgressUpdate?.(({ progress = 0 }) =>
          upload.onProgress(Math.floor(progress) / 100),
        );
      });
    },
  };
}

/** Out of what the host's pickers and recorders answer. */
function takeHostFile(input: unknown): HostFile | undefined {
  if (!isRecord(input)) return undefined;

  // Only the first file is taken, with `tempFiles` before `files`. If both are empty or absent,
  // `tempFile` or the input itself is read as the file.
  const [first] = [input.tempFiles, input.files].flatMap((list) =>
    Array.isArray(list) ? list : [],
  );
  const source: unknown = first ?? input.tempFile ?? input;
  if (!isRecord(source)) return undefined;

  const path = readText(source.path) || readText(source.tempFilePath);
  if (!path) return undefined;

  // Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole path. The
  // type below works the same way: a name without a dot is its own type.
  const name = readText(source.name) || path.slice(path.lastIndexOf("/") + 1);
  return {
    path,
    name,
    size: readNumber(source.size) ?? readNumber(source.fileSize) ?? 1,
    type: name.slice(name.lastIndexOf(".") + 1).toLowerCase(),
    duration: readNumber(source.duration),
    width: readNumber(source.width),
    height: readNumber(source.height),
  };
}

/** On iOS the framework's app sends the signature of the address only encoded, and again within the form. */
function createForm(
  { url, downloadUrl, fileKey }: HostUpload,
  isIOSApp: boolean,
): { readonly url: string; readonly formData: object } {
  const key = fileKey || decodeURIComponent(STORED_OBJECT.exec(downloadUrl)?.[1] ?? "");
  if (!key) throw new ChatError({ message: "The service gave no address for the file" });

  const formData = { key, success_action_status: 200, "Content-Type": "" };
  // Matches only where `sign` is the first query parameter, and takes everything behind it as the
  // signature. Otherwise `signature` stays empty and the address goes out unchanged.
  const [, start = "", signature = ""] = /^(.*\?sign=)(.+)$/.exec(url) ?? [];
  if (!isIOSApp || !signature) return { url, formData };

  // Decoding first keeps escapes from being encoded twice: `a=b%26c` becomes `a=b&c` and then
  // `a%3Db%26c`, where encoding at once would turn `%26` into `%2526`.
  const sign = decodeURIComponent(signature);
  return {
    url: start + encodeURIComponent(sign),
    formData: { ...formData, sign, signature: sign },
  };
}

function readAnswer(answer: object): UploadAnswer {
  const { statusCode, data, header } = answer as Record<string, unknown>;
  const headers = isRecord(header) ? Object.entries(header) : [];
  // Hosts spell header names in different cases, so `Date` and `date` both have to match.
  const [, date] = headers.find(([name]) => name.toLowerCase() === "date") ?? [];
  return {
    status: readNumber(statusCode) ?? 0,
    text: typeof data === "string" ? data : JSON.stringify(data ?? ""),
    date: readText(date) || null,
  };
}

/**
 * The first differing part decides: 2.10.1 is not older than 2.5.0, since 10 is above 5. Missing
 * or unreadable parts count as 0, and equal versions are not older.
 */
function isOlder(version: string, wanted: string): boolean {
  const parts = version.split(".").map(Number);
  const wantedParts = wanted.split(".").map(Number);
  for (const [index, part] of wantedParts.entries()) {
    const difference = (parts[index] || 0) - part;
    if (difference !== 0) return difference < 0;
  }
  return false;
}
