import {
  type ElementCheck,
  type ElementFormat,
  EMPTY_CONTENT,
  type MessageElement,
  VALID,
  type WireElement,
} from "../messages/elements/message-element.ts";

/** Tells other clients of the service that the address leads to the file. */
export const CAN_DOWNLOAD = 2;

/** An element that holds the address of a file, which is uploaded before the message leaves. */
export abstract class UploadedElement<
  Content extends object = object,
> implements MessageElement<Content> {
  abstract readonly type: string;
  abstract readonly content: Content;

  /** From 0 to 1. */
  uploadProgress = 0;

  /** With `isCustomUpload` the application has uploaded the file itself. */
  constructor(readonly isCustomUpload = false) {}

  abstract transformToServerFormat(format?: ElementFormat): WireElement;

  updatePercent(fraction: number): void {
    this.uploadProgress = Math.min(fraction, 1);
  }

  validateBeforeSend(): ElementCheck {
    return this.isCustomUpload || this.isUploaded() ? VALID : EMPTY_CONTENT;
  }

  protected abstract isUploaded(): boolean;
}
