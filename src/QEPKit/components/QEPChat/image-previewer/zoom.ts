const STEP = 0.1;
const SMALLEST = 0.1;
const PER_WHEEL_UNIT = 0.002;
/** A pinch on a touchpad comes as a turned wheel with the control key. */
const PER_PINCH_UNIT = -0.01;

export function zoomIn(zoom: number): number {
  return zoom + STEP;
}

export function zoomOut(zoom: number): number {
  return Math.max(zoom - STEP, SMALLEST);
}

/** A slanted movement is meant for something else. */
export function zoomByWheel(
  zoom: number,
  { deltaX, deltaY, ctrlKey }: Pick<WheelEvent, "deltaX" | "deltaY" | "ctrlKey">,
): number {
  if (deltaX !== 0 && deltaY !== 0) return zoom;
  return clamp(zoom + deltaY * (ctrlKey ? PER_PINCH_UNIT : PER_WHEEL_UNIT), 0.125, 4);
}

export function zoomByPinch(zoomAtStart: number, growth: number): number {
  return clamp(zoomAtStart * growth, 0.5, 4);
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most);
}
