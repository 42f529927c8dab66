import type { MediaElementPlayer } from "../track/players/media-player.ts";

const TOLERATED_GAP_MS = 600;
const LONGEST_GAP_MS = 5000;
/** Up to this rate a picture more may be on its way. */
const SLOW_FRAME_RATE = 5;

interface Options {
  player: MediaElementPlayer;
  /** Pictures a second, 0 when it isn't known. */
  getFrameRate: () => number;
  handleGap: (milliseconds: number) => void;
}

/** Follows the pictures that a player shows, and tells of each long wait for the next one. */
export class PictureGaps {
  private lastTime: number | undefined;
  private isStopped = false;

  constructor(private readonly options: Options) {
    document.addEventListener("visibilitychange", this.handleVisibilityChange);
    this.waitForPicture();
  }

  /** Whatever is missing before the next picture is no gap. */
  forgetLast(): void {
    this.lastTime = undefined;
  }

  stop(): void {
    this.isStopped = true;
    document.removeEventListener("visibilitychange", this.handleVisibilityChange);
  }

  private waitForPicture(): void {
    const element = this.options.player.element as Partial<HTMLVideoElement> | undefined;
    element?.requestVideoFrameCallback?.((_now, { presentationTime }) => {
      if (this.isStopped) return;
      this.handlePicture(presentationTime);
      this.waitForPicture();
    });
  }

  private handlePicture(time: number): void {
    const gap = time - (this.lastTime ?? time);
    this.lastTime = time;
    if (gap > this.getToleratedGap()) this.options.handleGap(Math.min(gap, LONGEST_GAP_MS));
  }

  private getToleratedGap(): number {
    const frameRate = this.options.getFrameRate();
    const isSlow = frameRate > 0 && frameRate <= SLOW_FRAME_RATE;
    return isSlow ? TOLERATED_GAP_MS + 1000 / frameRate : TOLERATED_GAP_MS;
  }

  /** Browsers show no pictures in hidden pages. */
  private readonly handleVisibilityChange = (): void => {
    if (!document.hidden) this.forgetLast();
  };
}
