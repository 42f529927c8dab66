const PERIOD_MS = 1000;

/** How much passes: that of the last full second. */
export class Rate {
  private bytes = 0;
  private beganAt = 0;
  private last = 0;

  add(bytes: number): void {
    this.bytes += bytes;
  }

  /** Kilobits a second. To be asked several times a second. */
  read(now: number): number {
    const passed = now - this.beganAt;
    if (passed >= PERIOD_MS) {
      this.last = (this.bytes * 8) / passed;
      this.bytes = 0;
      this.beganAt = now;
    }
    return this.last;
  }
}
