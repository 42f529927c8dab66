/*
 * Makes voice messages from two sources: a sound picked on this device, which `FilesToSend` keeps
 * with its message for the upload, and one that already has an address, for which no file is kept.
 */
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { CreateFileMessageOptions, FilesToSend } from "../files-to-send.ts";
import { takePickedFile } from "../picked-files.ts";
import { addAuthToUrl } from "../resource-address.ts";
import { AudioElement } from "./audio-element.ts";

/** A sound that the application has uploaded itself. */
interface UploadedAudio {
  readonly url: string;
  readonly uuid: string;
  /** In seconds. */
  readonly duration: number;
  readonly fileSize?: number;
}

/** Makes voice messages. */
export class AudioMessageModule {
  constructor(private readonly files: FilesToSend) {}

  createAudioMessage(options: CreateFileMessageOptions<unknown>): ChatMessage {
    const file = takePickedFile(options.payload.file);
    // A picked sound counts in milliseconds, the element in whole seconds and at least 1: 2600
    // becomes 3, while 300 or an unknown duration becomes 1.
    const element = new AudioElement({
      url: this.files.createPreview(file),
      remoteAudioUrl: "",
      second: Math.max(1, Math.round((file.duration ?? 0) / 1000)),
      size: file.size,
      uuid: this.files.generateUUID(file),
    });
    return this.files.createMessageWithFile(options, file, element);
  }

  createCustomUploadAudioMessage(options: CreateFileMessageOptions<UploadedAudio>): ChatMessage {
    const { url, uuid, duration, fileSize } = options.payload.file;
    // A duration of 0 is refused like a missing one; the size may be absent and then counts as 1.
    if (!url || !uuid || !duration) throw new Error("Invalid audio message options");

    const element = new AudioElement(
      { url, remoteAudioUrl: addAuthToUrl(url), second: duration, size: fileSize || 1, uuid },
      true,
    );
    return this.files.createMessage(options, element);
  }
}
