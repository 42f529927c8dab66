import type { CreateMessageOptions } from "../chat-instance.ts";
import type { HostFile } from "../core/mini-app/mini-app.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { randomString } from "../core/utils/random.ts";
import type { ChatMessage, MessageOptions } from "../messages/chat-message.ts";
import { ImageElement } from "./image/image-element.ts";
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

/** So many pictures are still shown from this device after they were sent. Any number would fill its memory. */
const KEPT_PREVIEWS = 5;

/** Makes the messages that carry files, and keeps each file until it is sent. */
export class FilesToSend {
  private readonly files = new WeakMap<ChatMessage, FileToSend>();
  private readonly previewUrls = new Set<string>();
  /** The newest last. */
  private readonly sentPictures: ImageElement[] = [];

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

  /** From now on its own address leads to it, too. */
  handleSent(message: ChatMessage): void {
    this.files.delete(message);
    const [element] = message.getElements() ?? [];
    const isShownFromHere =
      element instanceof ImageElement && this.previewUrls.has(element.shownUrl);
    if (!isShownFromHere) return;

    this.sentPictures.push(element);
    if (this.sentPictures.length <= KEPT_PREVIEWS) return;
    const oldest = this.sentPictures.shift()!;
    const preview = oldest.shownUrl;
    if (oldest.showUploaded()) this.releasePreview(preview);
  }

  /** An address under which the page shows or plays the file. */
  createPreview(file: PickedFile): string {
    if ("path" in file) return file.path;

    const url = URL.createObjectURL(file);
    this.previewUrls.add(url);
    return url;
  }

  /** A name that no other file has. */
  generateUUID({ name }: PickedFile, extension = name.slice(name.lastIndexOf(".") + 1)): string {
    const { sdkAppId } = this.core.store.get("instance") ?? {};
    const uuid = `${sdkAppId}-${this.core.common.getCurrentUserID()}-${randomString()}`;
    return extension ? `${uuid}.${extension}` : uuid;
  }

  private releasePreviews(): void {
    this.sentPictures.length = 0;
    for (const url of this.previewUrls) this.releasePreview(url);
  }

  /** What already shows it goes on. */
  private releasePreview(url: string): void {
    if (this.previewUrls.delete(url)) URL.revokeObjectURL(url);
  }
}
