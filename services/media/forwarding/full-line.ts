/** The quickest way is looked for in the last one or two of these: the line, and the browser's clock, change slowly. */
const QUICKEST_PERIOD_MS = 15_000;

/** The line is full when even the quickest packets wait for one of these on end, each for so much longer than usual. */
const FULL_SIGNS = [
  { waitMs: 50, forMs: 250 },
  { waitMs: 100, forMs: 80 },
] as const;
const LEAST_PACKETS_OF_FULL = 5;
/** Behind a large packet others wait a little in any case, on a narrow line longer. */
const LARGE_PACKET_BYTES = 1200;
/** In milliseconds: how far each packet moves what counts as its usual wait. */
const USUAL_WAIT_STEP = 0.5;
/** What arrives of a full line is measured so long. */
const RATE_PERIOD_MS = 500;

/** Some of a full line is left free, so that what waits in it gets less. */
const PART_OF_FULL = 0.85;
/** What has left before a cut is still told of for so long. It must not bring another one. */
const CUT_PAUSE_MS = 450;
/** What waits in the line is gone by then. If packets still take longer, their way has become longer. */
const LONGEST_FULL_MS = 2000;
/** A line that loses more while packets wait is full, however long that takes. */
const MOST_LOSS_OF_LONGER_WAY = 0.05;

/**
 * Tells from how long packets take whether the line is full: then they wait in it, so that even the quickest take longer.
 * What arrives meanwhile is what it carries. Times are those of the browser's clock, the way's length included.
 */
export class FullLine {
  private readonly quickest = new Quickest();
  private lastArrivedAt = 0;
  /** Half of the packets wait longer: over some ways few are as quick as the quickest. */
  private usualWait = 0;
  /**
   * For each sign of a full line: when the first packet arrived of those that waited as long, one after the other. A
   * browser that was busy reads many at the same moment, and that is no sign.
   */
  private readonly waitingSince = FULL_SIGNS.map(() => Infinity);
  /** What has arrived since the line began to fill. */
  private waited: { readonly arrivedAt: number; readonly bytes: number }[] = [];
  private cutAt = -Infinity;
  /** Before the line was full. */
  private limitBefore = Infinity;

  /** Whether packets wait in the line at the moment. */
  get isFilled(): boolean {
    return this.waited.length >= LEAST_PACKETS_OF_FULL;
  }

  get isFull(): boolean {
    return (
      this.isFilled &&
      FULL_SIGNS.some(({ forMs }, index) => this.lastArrivedAt - this.waitingSince[index] > forMs)
    );
  }

  /** How long a packet takes that nothing of late holds up. */
  get usualDelay(): number {
    return this.quickest.least + Math.max(0, this.usualWait);
  }

  /** Kilobits a second that arrive. */
  get carried(): number {
    const [first, ...others] = this.waited;
    const bytes = others.reduce((sum, packet) => sum + packet.bytes, 0);
    return (bytes * 8) / Math.max(1, this.lastArrivedAt - first.arrivedAt);
  }

  handleArrival(arrivedAt: number, delay: number, bytes: number, limit: number): void {
    this.lastArrivedAt = arrivedAt;
    const ordinaryWait = (LARGE_PACKET_BYTES * 8) / limit;
    const wait = delay - this.quickest.find(delay, arrivedAt) - ordinaryWait;
    this.usualWait += wait > this.usualWait ? USUAL_WAIT_STEP : -USUAL_WAIT_STEP;
    // Each packet comes here, and nearly all of them in time.
    if (wait < FULL_SIGNS[0].waitMs) {
      this.waitingSince[0] = this.waitingSince[1] = Infinity;
      if (this.waited.length > 0) this.waited = [];
      return;
    }
    const [shorter, longer] = this.waitingSince;
    this.waitingSince[0] = Math.min(shorter, arrivedAt);
    this.waitingSince[1] = wait < FULL_SIGNS[1].waitMs ? Infinity : Math.min(longer, arrivedAt);
    this.waited.push({ arrivedAt, bytes });
    while (this.waited[0].arrivedAt < arrivedAt - RATE_PERIOD_MS) this.waited.shift();
  }

  /** The line has just become full. */
  begin(limit: number): void {
    this.limitBefore = limit;
  }

  /** For a full line. `loss` is the part that gets lost meanwhile. */
  chooseLimit(limit: number, loss: number, now: number): number {
    const hasWaitedFor = this.lastArrivedAt - this.waitingSince[0];
    if (hasWaitedFor > LONGEST_FULL_MS && loss < MOST_LOSS_OF_LONGER_WAY) {
      this.quickest.forget();
      this.waited = [];
      return this.limitBefore;
    }
    if (now - this.cutAt < CUT_PAUSE_MS) return limit;
    this.cutAt = now;
    return Math.min(limit, this.carried * PART_OF_FULL);
  }
}

/** How long packets take that wait for nothing. */
class Quickest {
  private current = Infinity;
  private previous = Infinity;
  private endsAt = -Infinity;

  find(delay: number, arrivedAt: number): number {
    if (arrivedAt > this.endsAt) {
      this.previous = this.current;
      this.current = Infinity;
      this.endsAt = arrivedAt + QUICKEST_PERIOD_MS;
    }
    this.current = Math.min(this.current, delay);
    return this.least;
  }

  get least(): number {
    return Math.min(this.current, this.previous);
  }

  forget(): void {
    this.current = Infinity;
    this.previous = Infinity;
  }
}
