interface Box {
  readonly top: number;
  readonly bottom: number;
  readonly left: number;
  readonly right: number;
}

const GAP_PX = 6;
/** To the edge of what can be seen. */
const MARGIN_PX = 8;

/**
 * Where a panel of a message stands: above its bubble, or below when there is no room, and always in view. Own
 * messages stand on the right, and so does what belongs to them.
 */
export function placeBeside(
  bubble: Box,
  view: Box,
  panel: { readonly width: number; readonly height: number },
  isOwn: boolean,
): { top: number; left: number } {
  const above = bubble.top - GAP_PX - panel.height;
  const below = bubble.bottom + GAP_PX;
  const top = above >= view.top + MARGIN_PX ? above : below;
  const left = isOwn ? bubble.right - panel.width : bubble.left;
  return {
    top: keepWithin(top, view.top, view.bottom - panel.height),
    left: keepWithin(left, view.left, view.right - panel.width),
  };
}

function keepWithin(position: number, start: number, end: number): number {
  return Math.max(start + MARGIN_PX, Math.min(position, end - MARGIN_PX));
}
