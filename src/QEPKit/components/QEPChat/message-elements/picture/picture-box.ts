import { isPC, readNumber } from "#common";

import { fitImageSize } from "./fit-image-size.ts";

const LARGEST_SIDE_PX = 300;
/** On a phone: the sender's picture and the margins. */
const ROOM_BESIDE_PX = 180;

/**
 * The room that a picture or video takes in the chat. With it nothing moves when the picture has come. Without a
 * known size there is none, and the picture brings its own.
 */
export function pictureBox(width: unknown, height: unknown) {
  const [fullWidth, fullHeight] = [readNumber(width) ?? 0, readNumber(height) ?? 0];
  if (fullWidth <= 0 || fullHeight <= 0) return undefined;

  const side = largestSide();
  const size = fitImageSize(fullWidth, fullHeight, side, side);
  return { width: `${size.width}px`, height: `${size.height}px` };
}

function largestSide(): number {
  if (isPC) return LARGEST_SIDE_PX;
  const pageWidth = document.getElementById("app")?.clientWidth ?? 0;
  return Math.min(LARGEST_SIDE_PX, Math.max(pageWidth - ROOM_BESIDE_PX, 0));
}
