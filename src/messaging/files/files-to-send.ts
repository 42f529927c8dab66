import type { CreateMessageOptions } from "../chat-instance.ts";
import type { HostFile } from "../core/mini-app/mini-app.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { randomString } from "../core/utils/random.ts";
import type { ChatMessage, MessageOptions } from "../messages/chat-message.ts";
import type { UploadedElement } from "./uploaded-element.ts";

type ProgressListener = (fraction: number) => void;

export interface CreateFileMessageOptions<Source> extends CreateMessageOptions<{
  readonly file: Source;
}> {
  /** Hears from 0 to 1 how much is uploaded. */
  readonly onProgress?: ProgressListener;
}

export interface FileToSend {
  readonly file: PickedFile;
  readonly onProgress?: ProgressListener;
}

/** A file of a page. Whoever picks or records one may add what is known of it. */
export interface PageFile extends Blob {
  readonly name: string;
  /** Of a video in seconds, of a sound in milliseconds. */
  readonly duration?: number;
  readonly width?: number;
  readonly height?: number;
}

export type PickedFile = PageFile | HostFile;

/** Makes the messages that carry files, and keeps each file for as long as its message, which may be sent again. */
export class FilesToSend {
  private readonly files = new WeakMap<ChatMessage, FileToSend>();
  private readonly previewUrls: string[] = [];

  constructor(private readonly core: PluginCore) {
    const { notificationCenter, InnerEvent } = core;
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.releasePreviews, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.releasePreviews, this);
  }

  createMessage(options: object, element: UploadedElement): ChatMessage {
    const message = this.core.message.messageFactory.createMessage({
      ...(options as MessageOptions),
      from: this.core.common.getCurrentUserID(),
    });
    message.setElement(element);
    return message;
  }

  createMessageWithFile(
    options: CreateFileMessageOptions<unknown>,
    file: PickedFile,
    element: UploadedElement,
  ): ChatMessage {
    const message = this.createMessage(options, element);
    this.files.set(message, { file, onProgress: options.onProgress });
    return message;
  }

  find(message: ChatMessage): FileToSend | undefined {
    return this.files.get(message);
  }

  /** An address under which the page shows or plays the file. */
  createPreview(file: PickedFile): string {
    if ("path" in file) return file.path;

    const url = URL.createObjectURL(file);
    this.previewUrls.push(url);
    return url;
  }

  /** A name that no other file has. */
  generateUUID({ name }: PickedFile, extension = name.slice(name.lastIndexOf(".") + 1)): string {
    const { sdkAppId } = this.core.store.get("instance") ?? {};
    const uuid = `${sdkAppId}-${this.core.common.getCurrentUserID()}-${randomString()}`;
    return extension ? `${uuid}.${extension}` : uuid;
  }

  private releasePreviews(): void {
    for (const url of this.previewUrls.splice(0)) URL.revokeObjectURL(url);
  }
}
