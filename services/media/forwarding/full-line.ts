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
const USUAL_WAIT_STEP = 2;

/** What arrives of a full line is measured over one or two of these. */
const PERIOD_MS = 250;
/** Of the time in which they leave, packets take so much longer to arrive when too much is sent. */
const LEAST_GROWTH = 0.1;
/** Some of a full line is left free, so that what waits in it gets less. */
const PART_OF_FULL = 0.85;
/** What has left before a cut is still told of for so long. It must not bring another one. */
const CUT_PAUSE_MS = 450;
/** A line whose queue is full at all times loses so much of what is sent too much. */
const LEAST_LOSS = 0.05;
/** If the wait hasn't got shorter in what left for so long, less doesn't help: the way has become longer, or others fill the line. */
const LONGEST_VAIN_MS = 2000;

interface Period {
  readonly beganAt: number;
  bytes: number;
  leastDelay: number;
}

/**
 * Tells from how long packets take whether the line is full: then they wait in it, so that even the quickest take longer.
 * What arrives meanwhile is what it carries. Times are those of the browser's clock, the way's length included.
 */
export class FullLine {
  private readonly quickest = new Quickest();
  private lastSentAt = 0;
  private lastArrivedAt = 0;
  /** Half of the packets wait longer: over some ways few are as quick as the quickest. */
  private usualWait = 0;
  /**
   * For each sign of a full line: when the first packet arrived of those that waited as long, one after the other. A
   * browser that was busy reads many at the same moment, and that is no sign.
   */
  private readonly waitingSince = FULL_SIGNS.map(() => Infinity);
  private waitingCount = 0;
  private lastWait = 0;
  private current: Period = { beganAt: -Infinity, bytes: 0, leastDelay: Infinity };
  private previous = this.current;
  private measuredSince = 0;
  /** When the last packet left that waited less than those before it. */
  private shorterAt = 0;
  private cutAt = -Infinity;
  /** Before the line was full. */
  private limitBefore = Infinity;

  /** Whether packets wait in the line at the moment. */
  private get isFilled(): boolean {
    return this.waitingCount >= LEAST_PACKETS_OF_FULL;
  }

  /** In milliseconds: how long the last packet has waited in the line, beyond what is usual. */
  get wait(): number {
    return this.isFilled ? this.lastWait : 0;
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
    const bytes = this.current.bytes + this.previous.bytes;
    return (bytes * 8) / Math.max(1, this.lastArrivedAt - this.measuredSince);
  }

  handleArrival(sentAt: number, arrivedAt: number, bytes: number, limit: number): void {
    const delay = arrivedAt - sentAt;
    this.lastSentAt = sentAt;
    this.lastArrivedAt = arrivedAt;
    const ordinaryWait = (LARGE_PACKET_BYTES * 8) / limit;
    const fullWait = delay - this.quickest.find(delay, arrivedAt);
    const wait = fullWait - ordinaryWait;
    this.usualWait += fullWait > this.usualWait ? USUAL_WAIT_STEP : -USUAL_WAIT_STEP;
    this.lastWait = wait;
    this.measure(arrivedAt, delay, bytes);
    // Each packet comes here, and nearly all of them in time.
    if (wait < FULL_SIGNS[0].waitMs) {
      this.waitingSince[0] = this.waitingSince[1] = Infinity;
      this.waitingCount = 0;
      return;
    }
    const [shorter, longer] = this.waitingSince;
    this.waitingSince[0] = Math.min(shorter, arrivedAt);
    this.waitingSince[1] = wait < FULL_SIGNS[1].waitMs ? Infinity : Math.min(longer, arrivedAt);
    if (this.waitingCount === 0) this.beginToWait(sentAt, arrivedAt);
    this.waitingCount += 1;
    if (this.growth < -LEAST_GROWTH) this.shorterAt = sentAt;
  }

  /** The line has just become full. */
  begin(limit: number): void {
    this.limitBefore = limit;
  }

  /** For a full line. `loss` is the part that gets lost meanwhile. */
  chooseLimit(limit: number, loss: number, now: number): number {
    const isLosing = loss >= LEAST_LOSS;
    if (!isLosing && this.lastSentAt - this.shorterAt > LONGEST_VAIN_MS) {
      this.quickest.forget();
      this.waitingCount = 0;
      return this.limitBefore;
    }
    if (now - this.cutAt < CUT_PAUSE_MS || !(isLosing || this.growth > LEAST_GROWTH)) return limit;
    this.cutAt = now;
    return Math.min(limit, this.carried * PART_OF_FULL);
  }

  /** How much longer packets take to arrive than to leave, as a part of that time. */
  private get growth(): number {
    return (this.current.leastDelay - this.previous.leastDelay) / PERIOD_MS;
  }

  private measure(arrivedAt: number, delay: number, bytes: number): void {
    if (arrivedAt - this.current.beganAt > PERIOD_MS) {
      this.previous = this.current;
      this.measuredSince = Math.max(this.measuredSince, this.previous.beganAt);
      this.current = { beganAt: arrivedAt, bytes: 0, leastDelay: delay };
    }
    this.current.bytes += bytes;
    this.current.leastDelay = Math.min(this.current.leastDelay, delay);
  }

  /** What arrived before says nothing of what the line carries. */
  private beginToWait(sentAt: number, arrivedAt: number): void {
    this.measuredSince = arrivedAt;
    this.current.bytes = this.previous.bytes = 0;
    this.shorterAt = sentAt;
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
