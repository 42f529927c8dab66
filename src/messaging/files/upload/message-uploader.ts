/*
 * Takes the first element of a message, checks the file that goes with it, hands it to the storage
 * and writes the results into that same element. The kind of upload is found once from the
 * element's type and steers the check, the upload and the final switch. While bytes leave,
 * progress goes to the element first and then to the application's listener. Nothing is returned:
 * callers find the outcome in the element, and a rejected promise means that a step failed.
 */
import type { PluginCore } from "../../core/plugin-services.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { ElementType, UploadFileType } from "../../protocol/index.ts";
import type { AudioElement } from "../audio/audio-element.ts";
import type { FileElement } from "../file/file-element.ts";
import type { FileToSend } from "../files-to-send.ts";
import type { ImageElement } from "../image/image-element.ts";
import { addAuthToUrl } from "../resource-address.ts";
import type { UploadedElement } from "../uploaded-element.ts";
import type { VideoElement } from "../video/video-element.ts";
import { BvsUploader } from "./bvs-uploader.ts";
import { checkFile } from "./file-checks.ts";
import { findImageSizes } from "./image-sizes.ts";
import { fetchVideoCover } from "./video-cover.ts";

const UPLOAD_TYPES = new Map<string, UploadFileType>([
  [ElementType.MSG_IMAGE, UploadFileType.IMAGE],
  [ElementType.MSG_FILE, UploadFileType.FILE],
  [ElementType.MSG_VIDEO, UploadFileType.VIDEO],
  [ElementType.MSG_AUDIO, UploadFileType.AUDIO],
]);

/** Uploads the file of a message, and tells its element where that is now. */
export class MessageUploader {
  private readonly storage: BvsUploader;

  constructor(private readonly core: PluginCore) {
    this.storage = new BvsUploader(core);
  }

  async upload(message: ChatMessage, toSend: FileToSend | undefined): Promise<void> {
    const element = message.getElements()?.[0] as UploadedElement;
    // A type outside the table counts as a plain file, which also leads it to the default branch
    // below.
    const uploadFileType = UPLOAD_TYPES.get(element.type) ?? UploadFileType.FILE;
    const file = checkFile(uploadFileType, toSend?.file);
    const signature = await this.storage.uploadToBVS({
      file,
      message,
      uploadFileType,
      onProgress: (fraction) => tellProgress(element, fraction, toSend?.onProgress),
    });

    const address = addAuthToUrl(signature.downloadUrl);
    switch (uploadFileType) {
      case UploadFileType.IMAGE: {
        const image = element as ImageElement;
        // "image/png" has its slash at 5, so slice(6) gives "png". Without a slash indexOf gives
        // -1, and slice(0) keeps the whole text.
        image.updateImageFormat(file.type.slice(file.type.indexOf("/") + 1));
        image.updateImageInfoArray(await findImageSizes(this.core, signature, file.size));
        break;
      }
      case UploadFileType.VIDEO: {
        const video = element as VideoElement;
        // Set before the cover is requested, which can fail by itself. Without a cover the element
        // keeps the picture data it had.
        video.updateVideoUrl(address);
        const cover = await fetchVideoCover(this.core, this.storage, signature.requestSnapshotUrl);
        if (cover) video.updateSnapshotInfo(cover);
        break;
      }
      case UploadFileType.AUDIO:
        (element as AudioElement).updateAudioUrl(address);
        break;
      default:
        (element as FileElement).updateFileUrl(address);
    }
  }
}

/** A listener that fails keeps no file from being sent. */
function tellProgress(
  element: UploadedElement,
  fraction: number,
  listener: FileToSend["onProgress"],
): void {
  // Comes before the listener, so that one that reads the element finds the new fraction there.
  element.updatePercent(fraction);
  try {
    listener?.(fraction);
  } catch (error) {
    console.error("Upload progress callback error:", error);
  }
}
