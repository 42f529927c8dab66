/*
 * Makes picture messages either from a file picked on this device, shown by a preview while its
 * sizes are still unknown, or from three sizes that the application has uploaded, whose addresses
 * and measures go straight into the element.
 */
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { CreateFileMessageOptions, FilesToSend } from "../files-to-send.ts";
import { takePickedFile } from "../picked-files.ts";
import { ImageElement } from "./image-element.ts";

/** A picture that the application has uploaded itself. */
interface UploadedImage {
  /**
   * This address and the ID below are the only fields checked when the message is made.
   */
  readonly originImageUrl: string;
  readonly originImageUuid: string;
  readonly originFileSize: number;
  readonly originImageWidth: number;
  readonly originImageHeight: number;
  readonly largeImageUrl: string;
  readonly largeFileSize: number;
  /**
   * Gives way, like the height, to a calculated value once the original's width and height are
   * known: an original of 3000 × 2000 makes the large size 1080 × 720.
   */
  readonly largeImageWidth: number;
  readonly largeImageHeight: number;
  readonly thumbImageUrl: string;
  readonly thumbFileSize: number;
  readonly thumbImageWidth: number;
  readonly thumbImageHeight: number;
}

/** Makes messages with a picture. */
export class ImageMessageModule {
  constructor(private readonly files: FilesToSend) {}

  createImageMessage(options: CreateFileMessageOptions<unknown>): ChatMessage {
    const file = takePickedFile(options.payload.file);
    // Without sizes the element makes three empty ones that all show the preview. Their measures
    // and remote addresses come with `updateImageInfoArray`.
    const element = new ImageElement({
      uuid: this.files.generateUUID(file),
      previewUrl: this.files.createPreview(file),
    });
    return this.files.createMessageWithFile(options, file, element);
  }

  createCustomUploadImageMessage(options: CreateFileMessageOptions<UploadedImage>): ChatMessage {
    const { file } = options.payload;
    if (!file.originImageUrl || !file.originImageUuid) {
      throw new Error("createImageMessageExperimental originImageUrl or originImageUuid is empty");
    }

    // The order matters, as the element tells the sizes apart by place: original, large,
    // thumbnail. Swapping the last two would send the thumbnail as the large size.
    const element = new ImageElement({
      uuid: file.originImageUuid,
      isCustomUpload: true,
      imageInfoArray: [
        {
          url: file.originImageUrl,
          size: file.originFileSize,
          width: file.originImageWidth,
          height: file.originImageHeight,
        },
        {
          url: file.largeImageUrl,
          size: file.largeFileSize,
          width: file.largeImageWidth,
          height: file.largeImageHeight,
        },
        {
          url: file.thumbImageUrl,
          size: file.thumbFileSize,
          width: file.thumbImageWidth,
          height: file.thumbImageHeight,
        },
      ],
    });
    // Leaves no file behind, so `find` gives undefined for this message.
    return this.files.createMessage(options, element);
  }
}
