/** Kilobits a second, as the service judges the line the other way. */
const POOR_LINE = 400;
const ENOUGH_AGAIN = 600;
/** When a picture may grow again, the browser first tries what the line carries. */
const LONGEST_TRIAL_MS = 6000;

/** Tells whether the own picture suffers from what the line to the service carries. Not every browser says so. */
export class OutgoingLine {
  isPoor = false;
  private heldBackSince = Infinity;

  /** In kilobits a second: what the line carries, and what the picture may take; 0 while none is sent. */
  handleReport(carried: number, wanted: number): void {
    const isNarrow = carried < Math.min(wanted, this.isPoor ? ENOUGH_AGAIN : POOR_LINE);
    const now = performance.now();
    this.heldBackSince = isNarrow ? Math.min(this.heldBackSince, now) : Infinity;
    this.isPoor = now - this.heldBackSince > LONGEST_TRIAL_MS;
  }
}
