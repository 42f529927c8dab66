export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** Makes a picture fit into a box and keeps its proportions. Small ones stay as they are. */
export function fitImageSize(
  width: number,
  height: number,
  maxWidth: number,
  maxHeight: number,
): ImageSize {
  const scale = Math.min(1, maxWidth / width, maxHeight / height);
  return { width: width * scale, height: height * scale };
}
