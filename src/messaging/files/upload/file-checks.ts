/*
 * Decides before an upload whether a picked file may go to the storage. checkFile runs its checks
 * in a fixed order and throws at the first that fails, with a code that depends on the kind of
 * file or on the check; a file that passes is returned unchanged.
 */
import { ChatError } from "../../core/errors/chat-error.ts";
import { UploadFileType } from "../../protocol/index.ts";
import type { PickedFile } from "../files-to-send.ts";
import { getCloudControlUploadSizeLimit } from "./size-limits.ts";

const { IMAGE, VIDEO, AUDIO, FILE } = UploadFileType;

const EMPTY_FILE = 2108;
const NO_PICTURE = 2252;
const NO_VIDEO = 2352;
const MISSING_FILE = new Map<number, number>([
  [IMAGE, 2251],
  [VIDEO, 2351],
  [AUDIO, 2300],
  [FILE, 2401],
]);
const FILE_TOO_LARGE = new Map<number, number>([
  [IMAGE, 2253],
  [VIDEO, 2351],
  [AUDIO, 2301],
  [FILE, 2402],
]);

const IMAGE_EXTENSIONS: readonly string[] = ["jpg", "jpeg", "gif", "png", "bmp", "image", "webp"];
const VIDEO_TYPES: readonly string[] = ["mp4", "quicktime", "mov", "video"];

/** Throws when the storage would not take the file; answers it otherwise. */
export function checkFile(
  uploadFileType: UploadFileType,
  file: PickedFile | undefined,
): PickedFile {
  if (!file) throw refusal(MISSING_FILE.get(uploadFileType));

  // "a.PNG" gives "png". Without a dot lastIndexOf is -1 and the whole name counts, so a picture
  // named just "image" passes.
  const extension = file.name.slice(file.name.lastIndexOf(".") + 1).toLowerCase();
  if (uploadFileType === IMAGE && !IMAGE_EXTENSIONS.includes(extension)) throw refusal(NO_PICTURE);
  if (file.size === 0) throw refusal(EMPTY_FILE);

  const limit = getCloudControlUploadSizeLimit(uploadFileType);
  // A picture has to stay below the limit, all others may reach it.
  const isTooLarge = uploadFileType === IMAGE ? file.size >= limit : file.size > limit;
  if (isTooLarge) throw refusal(FILE_TOO_LARGE.get(uploadFileType));

  // "video/mp4" gives "mp4". A video whose type the browser left empty is refused here, but one
  // that is also too large has already failed with the code for its size.
  const videoType = file.type.slice(file.type.indexOf("/") + 1);
  if (uploadFileType === VIDEO && !VIDEO_TYPES.includes(videoType)) throw refusal(NO_VIDEO);
  return file;
}

function refusal(code: number | undefined): ChatError {
  return new ChatError({ functionName: "sendMessage", code });
}
