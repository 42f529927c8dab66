/** Lets something happen so many times a second, and some more at once. */
export class Allowance {
  private left: number;
  private countedAt = performance.now();

  constructor(
    private readonly perSecond: number,
    private readonly atOnce: number,
    /** Out of which this one takes. */
    private readonly shared?: Allowance,
  ) {
    this.left = atOnce;
  }

  /** Answers whether it may happen once more, or so many times. */
  take(count = 1): boolean {
    if (this.left < count) this.refill();
    if (this.left < count || this.shared?.take(count) === false) return false;

    this.left -= count;
    return true;
  }

  private refill(): void {
    const now = performance.now();
    const earned = ((now - this.countedAt) * this.perSecond) / 1000;
    // Less than one goes on growing, however often somebody asks.
    if (earned < 1) return;

    this.left = Math.min(this.atOnce, this.left + earned);
    this.countedAt = now;
  }
}
