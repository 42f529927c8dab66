const TICK_MS = 1000;

/** Counts how long people have been talking. */
export class CallTimer {
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly tell: (duration: string) => void) {}

  /** A count that runs goes on. */
  start(): void {
    if (this.timer !== undefined) return;

    const startTime = Date.now();
    this.timer = setInterval(() => {
      // Pages out of sight tick late, so the clock decides and not the number of ticks.
      this.tell(formatDuration(Math.round((Date.now() - startTime) / 1000)));
    }, TICK_MS);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }
}

/** Such as "01:02:05". */
export function formatDuration(seconds: number): string {
  const parts = [seconds / 3600, (seconds / 60) % 60, seconds % 60];
  return parts.map((part) => String(Math.floor(part)).padStart(2, "0")).join(":");
}
