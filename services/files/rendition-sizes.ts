/** The shorter side of the two smaller forms in which a picture is shown. */
export const THUMBNAIL_PIXELS = 198;
export const LARGE_PIXELS = 720;
export const RENDITION_PIXELS: readonly number[] = [LARGE_PIXELS, THUMBNAIL_PIXELS];

export interface PixelSize {
  readonly width: number;
  readonly height: number;
}

/** Scales so that the shorter side gets the given length. Nothing is enlarged. */
export function renditionSize({ width, height }: PixelSize, pixels: number): PixelSize {
  const scale = Math.min(1, pixels / Math.min(width, height));
  return { width: Math.ceil(width * scale), height: Math.ceil(height * scale) };
}
