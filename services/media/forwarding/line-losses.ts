const PERIOD_MS = 1000;
/** Of fewer packets, one that is lost says too much. */
const LEAST_PACKETS = 20;
/** So much is lost on a bad line, too, however little is sent. */
const TOLERATED_LOSS = 0.1;
/** Less than this part of it after a cut, and the cut was right. */
const PART_AFTER_CUT = 0.7;
/** From then on sound is sent twice. */
const LEAST_LOSS = 0.01;
/** Without losses for so long, a line counts as good again. Of what is sent twice little gets lost on bad ones, too. */
export const LONGEST_GOOD_MS = 30_000;

/**
 * Packets that get lost without waiting say little: some lines lose them when they are full, others always. So the limit is
 * lowered as a trial, and if that doesn't help, it goes again.
 */
export class LineLosses {
  /** Whether packets get lost also while none has to wait. True until the browser tells of it. */
  isLossy = true;
  private lost = 0;
  private arrived = 0;
  private arrivedBytes = 0;
  private beganAt = 0;
  /** Since somebody last asked, over all periods. */
  private readonly told = { lost: 0, arrived: 0 };
  private lossyAt = -Infinity;
  /** What is lost however little is sent. */
  private usualLoss = 0;
  /** The limit was lowered because of a loss: whether that was right is seen next. */
  private suspicion: { readonly loss: number; readonly limit: number } | undefined;

  /** From 0 to 1, of what was told since the period began. */
  get part(): number {
    return this.lost / Math.max(1, this.lost + this.arrived);
  }

  /** From 0 to 1, since this was asked last. */
  takePart(): number {
    const { lost, arrived } = this.told;
    this.told.lost = this.told.arrived = 0;
    return lost / Math.max(1, lost + arrived);
  }

  handleLost(): void {
    this.lost += 1;
    this.told.lost += 1;
  }

  /** It had only been overtaken. */
  handleFound(): void {
    this.lost -= 1;
    this.told.lost -= 1;
  }

  handleArrived(bytes: number): void {
    this.arrived += 1;
    this.told.arrived += 1;
    this.arrivedBytes += bytes;
  }

  begin(now: number): void {
    this.lost = this.arrived = this.arrivedBytes = 0;
    this.beganAt = now;
  }

  /** With each report. A line that was just full has losses of its own, which say nothing here. */
  chooseLimit(limit: number, wasFull: boolean, now: number): number {
    if (now - this.beganAt <= PERIOD_MS) return limit;

    const { part } = this;
    const hasEnough = this.lost + this.arrived >= LEAST_PACKETS;
    const carried = (this.arrivedBytes * 8) / Math.max(1, now - this.beganAt);
    this.begin(now);
    if (!hasEnough || wasFull) return limit;

    if (part >= LEAST_LOSS) this.lossyAt = now;
    this.isLossy = now - this.lossyAt < LONGEST_GOOD_MS;
    if (this.suspicion) {
      const { loss, limit: limitBefore } = this.suspicion;
      this.suspicion = undefined;
      if (part < loss * PART_AFTER_CUT) return limit;
      this.usualLoss = part;
      return Math.max(limit, limitBefore);
    }
    if (part < this.usualLoss / 2) this.usualLoss = part;
    if (part < TOLERATED_LOSS + this.usualLoss) return limit;
    this.suspicion = { loss: part, limit };
    return Math.min(limit, carried);
  }
}
