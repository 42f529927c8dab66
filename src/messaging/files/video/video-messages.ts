/*
 * Builds messages with a video in two ways. For a file picked on this device, the element starts
 * with a local preview and no remote address, and the message is created together with the file so
 * that it can be uploaded. For a video that is already online, the addresses come from the
 * application and the message is created without a file. In both cases a missing cover size is
 * filled with a square of 200 pixels.
 */
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { CreateFileMessageOptions, FilesToSend } from "../files-to-send.ts";
import { takePickedFile } from "../picked-files.ts";
import { VideoElement } from "./video-element.ts";

/** Until the cover's own size is known. */
const COVER_PIXELS = 200;
const COVER_FORMAT = "jpg";

/** A video that the application has uploaded itself, with its cover. */
interface UploadedVideo {
  readonly videoUrl: string;
  readonly videoUuid: string;
  /** In seconds. */
  readonly duration: number;
  readonly videoFileSize: number;
  readonly videoType: string;
  readonly snapshotUrl: string;
  readonly snapshotUuid: string;
  /**
   * Optional, and 0 counts as missing too: both lead to 200 pixels.
   */
  readonly snapshotWidth?: number;
  readonly snapshotHeight?: number;
  readonly snapshotFileSize: number;
  readonly snapshotType?: string;
}

/** Makes messages with a video. */
export class VideoMessageModule {
  constructor(private readonly files: FilesToSend) {}

  createVideoMessage(options: CreateFileMessageOptions<unknown>): ChatMessage {
    // What the application passes as `payload.file` is of unknown type, so everything below works
    // with the file that this call returns.
    const file = takePickedFile(options.payload.file);
    const element = new VideoElement({
      // The video has no address for others before it is uploaded.
      remoteVideoUrl: "",
      videoUrl: this.files.createPreview(file),
      videoFormat: file.type.slice(file.type.indexOf("/") + 1),
      videoSecond: Math.round(file.duration ?? 0),
      videoSize: file.size,
      videoUUID: this.files.generateUUID(file),
      thumbUUID: this.files.generateUUID(file, COVER_FORMAT),
      thumbFormat: COVER_FORMAT,
      thumbWidth: file.width || COVER_PIXELS,
      thumbHeight: file.height || COVER_PIXELS,
      thumbSize: 0,
      thumbUrl: "",
    });
    // The file goes along here, unlike in createCustomUploadVideoMessage, where there is nothing
    // left to upload.
    return this.files.createMessageWithFile(options, file, element);
  }

  createCustomUploadVideoMessage(options: CreateFileMessageOptions<UploadedVideo>): ChatMessage {
    const { file } = options.payload;
    // An empty text fails here just like a missing one. The duration is checked by type instead,
    // so that a duration of 0 is accepted.
    const isComplete =
      file.videoUrl && file.videoUuid && file.snapshotUrl && file.snapshotUuid && true;
    if (!isComplete || typeof file.duration !== "number") {
      throw new Error(
        "Invalid video message options: missing required fields (videoUrl, videoUuid, duration, snapshotUrl, snapshotUuid)",
      );
    }

    // The final `true` marks the element as uploaded by the application, which lets it pass the
    // check before sending. The same address serves for playing and for others.
    const element = new VideoElement(
      {
        remoteVideoUrl: file.videoUrl,
        videoUrl: file.videoUrl,
        videoFormat: file.videoType,
        videoSecond: file.duration,
        videoSize: file.videoFileSize,
        videoUUID: file.videoUuid,
        thumbUUID: file.snapshotUuid,
        thumbFormat: file.snapshotType ?? COVER_FORMAT,
        thumbWidth: file.snapshotWidth || COVER_PIXELS,
        thumbHeight: file.snapshotHeight || COVER_PIXELS,
        thumbSize: file.snapshotFileSize,
        thumbUrl: file.snapshotUrl,
      },
      true,
    );
    // No file is handed over, as the addresses are final already.
    return this.files.createMessage(options, element);
  }
}
