import type { ImageRendition } from "../../payloads.ts";
import { addAuthToUrl } from "../resource-address.ts";

const FOREIGN_SCHEME = /^(?!https?:|blob:)[^:/?#]+:(\/\/)?/i;

const MAX_INSTANCE_ID = 9_999_999;

/** The shorter side of the smaller forms, in pixels. */
export const LARGE_PIXELS = 720;
export const THUMBNAIL_PIXELS = 198;

/** What is known of one size of a picture. */
export type ImageInfoSource = Partial<
  Pick<ImageRendition, "size" | "width" | "height" | "url" | "imageUrl">
>;

/** One size of a picture. */
export class ImageInfo implements ImageRendition {
  instanceID = Math.floor(Math.random() * (MAX_INSTANCE_ID + 1));
  sizeType: number;
  type: number;
  size: number;
  width: number;
  height: number;
  imageUrl: string;
  url: string;

  constructor(position: number, source: ImageInfoSource, previewUrl: string) {
    this.sizeType = position + 1;
    this.type = position;
    this.size = source.size || 0;
    this.width = source.width || 0;
    this.height = source.height || 0;
    this.imageUrl = repairScheme(addAuthToUrl(source.imageUrl || source.url));
    this.url = addAuthToUrl(source.url || previewUrl);
  }

  /** Takes what is known, and keeps the address that is shown. */
  update({ size, width, height, url }: ImageInfoSource): void {
    this.size = size || this.size;
    this.width = width || this.width;
    this.height = height || this.height;
    this.imageUrl = addAuthToUrl(url) || this.imageUrl;
  }
}

/** Scales so that the shorter side has `min` pixels; the service knows the smaller form by the address. */
export function computeThumbInfo({
  originUrl,
  originWidth,
  originHeight,
  min = THUMBNAIL_PIXELS,
}: {
  readonly originUrl?: string;
  readonly originWidth?: number;
  readonly originHeight?: number;
  readonly min?: number;
}): { url?: string; width: number; height: number } {
  const width = Math.trunc(Number(originWidth)) || 0;
  const height = Math.trunc(Number(originHeight)) || 0;
  const shorter = Math.min(width, height);
  if (shorter <= min) return { url: originUrl, width, height };

  const pixels = min === THUMBNAIL_PIXELS ? THUMBNAIL_PIXELS : LARGE_PIXELS;
  const scale = `imageView2/3/w/${pixels}/h/${pixels}`;
  return {
    url: originUrl && `${originUrl}${originUrl.includes("?") ? "&" : "?"}${scale}`,
    width: Math.ceil((width * min) / shorter),
    height: Math.ceil((height * min) / shorter),
  };
}

/** Whatever else an address claims to be, such as a script, is asked for as a file. */
function repairScheme(address: string): string {
  return address.replace(FOREIGN_SCHEME, "https://");
}
