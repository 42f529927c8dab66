export type FillMode = "fill" | "contain" | "cover";

export interface FitLayout {
  /** The part of the picture that is used. */
  sx: number;
  sy: number;
  sWidth: number;
  sHeight: number;
  /** Where it goes, seen from the box's corner. */
  dx: number;
  dy: number;
  dWidth: number;
  dHeight: number;
}

/** Fits a picture into a box, stretched unless the mode says otherwise. */
export function computeObjectFitLayout(
  sourceWidth: number,
  sourceHeight: number,
  boxWidth: number,
  boxHeight: number,
  fillMode?: FillMode,
): FitLayout {
  const source = { sx: 0, sy: 0, sWidth: sourceWidth, sHeight: sourceHeight };
  const destination = { dx: 0, dy: 0, dWidth: boxWidth, dHeight: boxHeight };
  if (!sourceWidth || !sourceHeight) return { ...source, ...destination };

  const scales = [boxWidth / sourceWidth, boxHeight / sourceHeight];
  if (fillMode === "contain") {
    const scale = Math.min(...scales);
    const dWidth = sourceWidth * scale;
    const dHeight = sourceHeight * scale;
    const [dx, dy] = [(boxWidth - dWidth) / 2, (boxHeight - dHeight) / 2];
    return { ...source, dx, dy, dWidth, dHeight };
  }
  if (fillMode === "cover") {
    const scale = Math.max(...scales);
    const sWidth = boxWidth / scale;
    const sHeight = boxHeight / scale;
    const [sx, sy] = [(sourceWidth - sWidth) / 2, (sourceHeight - sHeight) / 2];
    return { sx, sy, sWidth, sHeight, ...destination };
  }
  return { ...source, ...destination };
}
