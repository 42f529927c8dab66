import { zoomByPinch } from "./zoom.ts";

interface PictureActions {
  getZoom(): number;
  setZoom(zoom: number): void;
  showPrevious(): void;
  showNext(): void;
  close(): void;
}

const SWIPE_PX = 100;
/** Fingers leave the screen one after the other: what follows so soon is the same gesture. */
const PAUSE_MS = 200;
/** Whoever opens the picture with two quick taps wants to see it. */
const OPENING_MS = 300;

/** Tells taps, swipes and pinches on a picture apart. */
export class PictureTouches {
  private startX = 0;
  private hasMoved = false;
  private pinch: { readonly distance: number; readonly zoom: number } | undefined;
  private pauseEnd = performance.now() + OPENING_MS;

  constructor(private readonly actions: PictureActions) {}

  handleStart({ changedTouches }: TouchEvent): void {
    this.startX = changedTouches[0].pageX;
    this.hasMoved = false;
  }

  handleMove({ touches }: TouchEvent): void {
    this.hasMoved = true;
    if (touches.length < 2) return;

    const distance = distanceBetween(touches[0], touches[1]);
    this.pinch ??= { distance, zoom: this.actions.getZoom() };
    this.actions.setZoom(zoomByPinch(this.pinch.zoom, distance / this.pinch.distance));
  }

  handleEnd({ changedTouches, timeStamp }: TouchEvent): void {
    if (timeStamp < this.pauseEnd) return;

    this.pauseEnd = timeStamp + PAUSE_MS;
    if (this.pinch) this.pinch = undefined;
    else if (this.hasMoved) this.swipe(changedTouches[0].pageX - this.startX);
    else this.actions.close();
  }

  handleCancel(): void {
    this.pinch = undefined;
  }

  private swipe(distance: number): void {
    if (distance > SWIPE_PX) this.actions.showPrevious();
    else if (distance < -SWIPE_PX) this.actions.showNext();
  }
}

function distanceBetween(one: Touch, other: Touch): number {
  return Math.hypot(one.pageX - other.pageX, one.pageY - other.pageY) || 1;
}
