import { AlphaStitchingType } from "../../base/enums.ts";

type Pixels = Pick<ImageData, "data" | "width" | "height">;

/** How bright the mask has to be where the picture is seen. */
const MIN_VISIBLE_RED = 100;

/**
 * Half of such a picture is the mask of the other half: it decides what of the colours is seen, and is
 * never seen itself. Answers the size of the coloured half.
 */
export function applyAlphaMask(
  { data, width, height }: Pixels,
  type: AlphaStitchingType,
): { width: number; height: number } {
  const isBeside = type === AlphaStitchingType.horizontal;
  const size = isBeside
    ? { width: Math.floor(width / 2), height }
    : { width, height: Math.floor(height / 2) };
  const distance = isBeside ? size.width : size.height * width;

  for (let row = 0; row < size.height; row++) {
    for (let column = 0; column < size.width; column++) {
      const color = (row * width + column) * 4;
      const mask = color + distance * 4;
      data[color + 3] = data[mask] >= MIN_VISIBLE_RED ? 255 : 0;
      data[mask + 3] = 0;
    }
  }
  return size;
}
