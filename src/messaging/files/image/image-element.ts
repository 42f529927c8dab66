/*
 * Holds the sizes of a picture in one list whose order depends on who reads it: full, large,
 * thumbnail on the wire and during the upload, but full, thumbnail, large for whoever shows it.
 * `sizeType` keeps the place on the wire through the change, so sending can restore that order.
 * `updateImageInfoArray` goes by place and therefore has to run before
 * `updateAccessSideImageInfoArray` turns the list.
 */
import { isRecord, readNumber, readText } from "#common";

import { type ElementFormat, getContentToSend } from "../../messages/elements/message-element.ts";
import type { ImageContent } from "../../payloads.ts";
import { ElementType, type MessageElement as WireElement } from "../../protocol/index.ts";
import { addAuthToUrl, readPictureAddress, removeAuthToUrl } from "../resource-address.ts";
import { UploadedElement } from "../uploaded-element.ts";
import { computeThumbInfo, ImageInfo, type ImageInfoSource, LARGE_PIXELS } from "./image-info.ts";

/**
 * The keys are in capitals because `updateImageFormat` looks up the type that way: "png" and "PNG"
 * both give 3.
 */
const IMAGE_FORMATS = new Map([
  ["JPG", 1],
  ["JPEG", 1],
  ["GIF", 2],
  ["PNG", 3],
  ["BMP", 4],
]);
/**
 * Also stands for a picture whose format is undefined, such as a picked one before
 * `updateImageFormat`.
 */
const OTHER_FORMAT = 255;

/** On the way, and while a picture is sent, the list holds full size, large and thumbnail. */
const SIZES = [0, 1, 2];

interface ImageElementContent extends ImageContent {
  imageInfoArray: ImageInfo[];
}

interface ImageElementOptions {
  readonly uuid: string;
  readonly imageFormat?: number;
  /**
   * By place: full size, large, thumbnail.
   */
  readonly imageInfoArray?: readonly ImageInfoSource[];
  /** Of a picture on this device. */
  readonly previewUrl?: string;
  readonly isCustomUpload?: boolean;
}

export class ImageElement extends UploadedElement<ImageElementContent> {
  static parseServerPushElement({ MsgContent }: WireElement): ImageElement {
    const { ImageFormat, UUID, ImageInfoArray } = (MsgContent ?? {}) as Record<string, unknown>;
    // Anything but a list counts as no sizes, and the constructor then makes empty ones.
    const sizes = Array.isArray(ImageInfoArray) ? ImageInfoArray.filter(isRecord) : [];
    // `imageUrl` takes the address as text, and `ImageInfo` turns a foreign scheme into https;
    // `url`, which is shown, takes only what `readPictureAddress` yields.
    return new ImageElement({
      uuid: readText(UUID),
      imageFormat: readNumber(ImageFormat),
      imageInfoArray: sizes.map(({ Size, Width, Height, URL }) => ({
        size: readNumber(Size),
        width: readNumber(Width),
        height: readNumber(Height),
        imageUrl: readText(URL),
        url: readPictureAddress(URL),
      })),
    });
  }

  readonly content: ImageElementContent;

  constructor({
    uuid,
    imageFormat = OTHER_FORMAT,
    imageInfoArray = [],
    previewUrl = "",
    isCustomUpload,
  }: ImageElementOptions) {
    super(isCustomUpload);
    // The list has three entries whatever the source holds: missing ones are made empty and
    // further ones ignored. Each size without a `url` of its own shows the preview.
    const sizes = SIZES.map(
      (position) => new ImageInfo(position, imageInfoArray[position] ?? {}, previewUrl),
    );
    this.content = { imageFormat, uuid, imageInfoArray: sizes };
    // A picture with known measures gets the readers' order at once; a picked one keeps the order
    // that the upload needs.
    this.updateAccessSideImageInfoArray();
  }

  get type(): string {
    return ElementType.MSG_IMAGE;
  }

  /** Receivers go by the place in the list, whatever order it has here. */
  transformToServerFormat(format?: ElementFormat): WireElement {
    // `toSorted` works on a copy, so sending leaves the readers' order alone.
    const { imageFormat, uuid, imageInfoArray } = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        ImageFormat: imageFormat,
        UUID: uuid,
        ImageInfoArray: imageInfoArray
          .toSorted((one, other) => one.sizeType - other.sizeType)
          .map(({ instanceID, sizeType, type, size, width, height, imageUrl }) => ({
            InstanceId: instanceID,
            Type: sizeType,
            MsgType: type,
            Size: size,
            Width: width,
            Height: height,
            URL: removeAuthToUrl(imageUrl),
          })),
      },
    };
  }

  updateImageFormat(fileType: string): void {
    this.content.imageFormat = IMAGE_FORMATS.get(fileType.toUpperCase()) ?? OTHER_FORMAT;
  }

  /** Takes what the upload has told of each size. */
  updateImageInfoArray(sizes: readonly ImageInfoSource[]): void {
    const [, large, thumbnail] = this.content.imageInfoArray;
    this.content.imageInfoArray.forEach((info, position) => info.update(sizes[position] ?? {}));
    // The types already follow the readers' order here, as the list is not turned when the full
    // measures stay unknown.
    large.type = 2;
    thumbnail.type = 1;
  }

  /** Whoever shows the picture finds full size, thumbnail and large. A picked one has no sizes yet. */
  updateAccessSideImageInfoArray(): void {
    // Expects the order of the wire. On a list already turned, the two smaller sizes would be
    // taken for each other and swapped back.
    const [full, large, thumbnail] = this.content.imageInfoArray;
    if (!full.width || !full.height) return;

    this.content.imageInfoArray = [full, thumbnail, large];
    this.content.imageInfoArray.forEach((info, position) => (info.type = position));
    // Only the measures are calculated, so the address of the large size stays. A full size of 800
    // × 600 is not enlarged: its shorter side is below 720, and large gets 800 × 600, too.
    const { width, height } = computeThumbInfo({
      originWidth: full.width,
      originHeight: full.height,
      min: LARGE_PIXELS,
    });
    Object.assign(large, { width, height });
  }

  /**
   * The full size comes first in either order.
   */
  get shownUrl(): string {
    return this.content.imageInfoArray[0].url;
  }

  /** In place of the file on this device. Answers whether all sizes are there. */
  showUploaded(): boolean {
    const { imageInfoArray: sizes } = this.content;
    // All or nothing: after false every size still shows its old address, so `FilesToSend` must
    // not release the preview.
    if (sizes.some(({ imageUrl }) => !imageUrl)) return false;

    for (const size of sizes) size.url = addAuthToUrl(readPictureAddress(size.imageUrl));
    return true;
  }

  /**
   * The full size alone decides; the smaller ones may still lack an address.
   */
  protected isUploaded(): boolean {
    const [full] = this.content.imageInfoArray;
    return Boolean(full.imageUrl && full.size);
  }
}
