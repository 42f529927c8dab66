import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { loadImage, type Size } from "../../base/pictures.ts";
import type { WatermarkPicture } from "./effect-contract.ts";

export interface WatermarkOptions {
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  type?: string;
  zIndex?: number;
  imageUrl?: string;
  imageElement?: HTMLImageElement;
  fillVideo?: boolean;
}

/** In pixels of the camera's picture. */
interface Watermark {
  x: number;
  y: number;
  width: number;
  height: number;
  image: HTMLImageElement;
  /** Lower ones are drawn first. */
  zIndex: number;
  /** Stretched over the whole picture. */
  fillVideo: boolean;
}

const DEFAULTS = { x: 0, y: 0, zIndex: 2, fillVideo: false };
const DEFAULT_TYPE = "watermark";

/** The pictures that lie over the camera's, one of each type. */
export class Watermarks {
  private readonly items = new Map<string, Watermark>();
  private picture: WatermarkPicture | undefined;

  get isEmpty(): boolean {
    return this.items.size === 0;
  }

  /** Takes the place of the one of the same type. Fails when the picture can't be loaded. */
  async set({
    type = DEFAULT_TYPE,
    imageUrl = "",
    imageElement,
    ...options
  }: WatermarkOptions): Promise<void> {
    const image = await loadImage(imageElement ?? imageUrl);
    const { naturalWidth: width, naturalHeight: height } = image;
    this.items.set(type, { ...DEFAULTS, width, height, ...options, image });
    this.picture = undefined;
  }

  /** Answers whether there was one of that type. */
  delete(type = DEFAULT_TYPE): boolean {
    this.picture = undefined;
    return this.items.delete(type);
  }

  /** All in one, as large as the camera's picture. Nothing has changed while the answer is the same. */
  compose(size: Size): WatermarkPicture | undefined {
    if (this.isEmpty) return undefined;

    const { picture } = this;
    if (!picture || picture.width !== size.width || picture.height !== size.height)
      this.picture = { x: 0, y: 0, ...size, image: this.draw(size) };
    return this.picture;
  }

  private draw({ width, height }: Size): HTMLCanvasElement {
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    const context = canvas.getContext("2d");
    if (!context) {
      throw new CoreRtcError({
        code: CoreErrorCode.NOT_SUPPORTED,
        message: "Make image failed because of canvas context is null",
      });
    }

    const items = [...this.items.values()].toSorted((one, other) => one.zIndex - other.zIndex);
    for (const item of items) {
      if (item.fillVideo) context.drawImage(item.image, 0, 0, width, height);
      else context.drawImage(item.image, item.x, item.y, item.width, item.height);
    }
    return canvas;
  }
}
