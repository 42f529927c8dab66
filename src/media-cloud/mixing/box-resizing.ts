export interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Which sides a handle moves: -1 is left or top, 1 is right or bottom, 0 neither. */
export interface HandlePlace {
  readonly x: -1 | 0 | 1;
  readonly y: -1 | 0 | 1;
}

export interface ResizeLimits {
  readonly keepRatio?: boolean;
  /** Nothing when the box may be larger. */
  readonly container?: { readonly width: number; readonly height: number };
}

const MIN_SIZE = 20;

/** The box after one of its handles was dragged so far. */
export function resizeBox(
  box: Box,
  handle: HandlePlace,
  [distanceX, distanceY]: readonly [x: number, y: number],
  { keepRatio, container }: ResizeLimits = {},
): Box {
  const [left, width] = moveSide([box.left, box.width], handle.x, distanceX, container?.width);
  const [top, height] = moveSide([box.top, box.height], handle.y, distanceY, container?.height);
  if (!keepRatio) return { left, top, width, height };

  const scales = { x: width / box.width, y: height / box.height };
  return scaleBox(box, handle, findCommonScale(box, handle, scales, container));
}

type Span = readonly [start: number, size: number];

function moveSide(
  [start, size]: Span,
  side: HandlePlace["x"],
  distance: number,
  space?: number,
): Span {
  if (side === 0) return [start, size];
  if (side === 1) {
    const largest = space === undefined ? Infinity : space - start;
    return [start, Math.max(MIN_SIZE, Math.min(size + distance, largest))];
  }
  const end = start + size;
  const smallest = space === undefined ? -Infinity : 0;
  const moved = Math.min(Math.max(start + distance, smallest), end - MIN_SIZE);
  return [moved, end - moved];
}

/** At a corner the smaller growth wins. The middle of a side takes the other side along, within its limits. */
function findCommonScale(
  box: Box,
  { x, y }: HandlePlace,
  scales: { readonly x: number; readonly y: number },
  container: ResizeLimits["container"],
): number {
  if (x !== 0 && y !== 0) return Math.min(scales.x, scales.y);

  const [scale, size, start, space] =
    x === 0
      ? [scales.y, box.width, box.left, container?.width]
      : [scales.x, box.height, box.top, container?.height];
  const largest = space === undefined ? Infinity : (space - start) / size;
  return Math.max(MIN_SIZE / size, Math.min(scale, largest));
}

/** The sides that the handle doesn't move stay where they are. */
function scaleBox(box: Box, { x, y }: HandlePlace, scale: number): Box {
  const width = box.width * scale;
  const height = box.height * scale;
  return {
    left: x === -1 ? box.left + box.width - width : box.left,
    top: y === -1 ? box.top + box.height - height : box.top,
    width,
    height,
  };
}
