const DRAG_THRESHOLD_PX = 5;

/** Hears how far the pointer is from where it was pressed, in pixels of the page. */
type MoveListener = (distanceX: number, distanceY: number) => void;

/** Follows a mouse or finger over the whole page until it is released. */
export function followPointer(
  press: PointerEvent,
  handleMove: MoveListener,
  handleRelease?: () => void,
): void {
  const gesture = new AbortController();
  const listen = (type: "pointermove" | "pointerup" | "pointercancel", listener: MoveListener) =>
    document.addEventListener(
      type,
      ({ pointerId, clientX, clientY }) => {
        if (pointerId === press.pointerId)
          listener(clientX - press.clientX, clientY - press.clientY);
      },
      { signal: gesture.signal },
    );
  const end = () => {
    gesture.abort();
    handleRelease?.();
  };
  listen("pointermove", handleMove);
  listen("pointerup", end);
  listen("pointercancel", end);
}

/** Hands tremble: a short way is still a click. */
export function isDrag(distanceX: number, distanceY: number): boolean {
  return Math.max(Math.abs(distanceX), Math.abs(distanceY)) >= DRAG_THRESHOLD_PX;
}
