/** A span of time that begins when it is made and goes on until it is stopped. */
export class DurationItem {
  readonly startTime = performance.now();
  endTime: number | undefined;

  get isRunning(): boolean {
    return this.endTime === undefined;
  }

  stop(): void {
    this.endTime ??= performance.now();
  }

  /** In milliseconds, until now while it goes on. */
  getDuration(): number {
    return (this.endTime ?? performance.now()) - this.startTime;
  }
}
