import { readArrivalReport } from "./arrival-report.ts";
import type { RtcpPacket } from "./rtcp.ts";
import { unwrapSequence } from "./rtp-packet.ts";

/** How many packets may be on their way, or not yet reported. A power of two. */
const CAPACITY = 4096;
/** What headers and encryption add to each packet. For sound that is as much as itself. */
export const ENVELOPE_BYTES = 60;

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
const CUT_PAUSE_MS = 450;
/** What waits in the line is gone by then. If packets still take longer, their way has become longer. */
const LONGEST_FULL_MS = 2000;

const LOSS_PERIOD_MS = 1000;
const LEAST_PACKETS_OF_LOSS = 20;
/** So much is lost on a bad line, too. */
const TOLERATED_LOSS = 0.1;
/** From then on sound is sent twice. */
const LEAST_LOSS = 0.01;
/** Without losses for so long, a line counts as good again. Of what is sent twice little gets lost on bad ones, too. */
export const LONGEST_GOOD_MS = 30_000;

/** Kilobits a second. */
const LEAST_LIMIT = 30;
/** A line that carries so much, and more than what last filled it by some, needs no limit any more. */
const ENOUGH = 3000;
const ENOUGH_PART = 1.5;

/** After the line was last full. */
const PROBE_PAUSE_MS = 1000;
/** After trials in vain. */
const PROBE_PAUSES_MS = [2000, 4000, 5000] as const;
const PROBE_MS = 60;
const LEAST_PROBE_BYTES = 1500;
/** On wide lines a shorter burst tells as much. */
const MOST_PROBE_BYTES = 40_000;
const PROBE_ANSWER_MS = 1500;
const PART_OF_PROBED = 0.9;
const MOST_GROWTH = 1.8;
/** Less is no success. */
const LEAST_GROWTH = 1.05;

const PacketFate = { UNKNOWN: 0, LOST: 1, ARRIVED: 2 } as const;

/** A burst that tries whether the line carries more. */
interface Probe {
  readonly startedAt: number;
  readonly lastsMs: number;
  /** Sound and pictures that leave meanwhile count, too: beside so much padding they would wait in the line. */
  readonly bytes: number;
  sentBytes: number;
  readonly first: number;
  /** Known once all of it has left. */
  last: number;
  arrivedBytes: number;
  /** When the first packet would have arrived if nothing had held it up. */
  dueAt: number;
  /** Kilobits a second. */
  carried: number;
}

/**
 * How much the line to one browser carries. All packets that leave are numbered, and the browser tells several times a
 * second when each of them arrived.
 *
 * - While packets arrive as quickly as ever, there is no limit.
 * - When the line is full, packets wait in it, so that even the quickest take longer. What arrives meanwhile is what it
 *   carries: a little less becomes the limit.
 * - While there is a limit, short bursts of padding try whether the line carries more by now. How fast a burst arrives is
 *   the answer.
 * - Packets that get lost without waiting say little: some lines lose them when they are full, others always. If less
 *   doesn't help, the limit goes again.
 */
export class Line {
  /** Kilobits a second that may leave; Infinity without a limit. */
  limit = Infinity;
  /** Whether packets get lost also while none has to wait. True until the browser tells of it. */
  isLossy = true;

  private next = 0;
  private readonly sentAt = new Float64Array(CAPACITY);
  private readonly sizes = new Uint16Array(CAPACITY);
  private readonly fates = new Uint8Array(CAPACITY);
  private newestReported = -1;

  /** Times here are those of the browser's clock, the way's length included. */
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

  private fullAt = -Infinity;
  private cutAt = -Infinity;
  /** Before the line was full. */
  private limitBefore = Infinity;
  private enough = ENOUGH;

  private readonly losses = new LossPeriod();
  private lossyAt = -Infinity;
  /** What is lost however little is sent. */
  private usualLoss = 0;
  /** The limit was lowered because of a loss: whether that was right is seen next. */
  private suspicion: { readonly loss: number; readonly limit: number } | undefined;

  private probe: Probe | undefined;
  private probeAt = 0;
  private vainProbes = 0;

  /** `sendPadding` sends up to so many bytes, unless nothing could carry them. */
  constructor(private readonly sendPadding: (bytes: number) => void) {}

  get isLimited(): boolean {
    return this.limit !== Infinity;
  }

  /** Whether packets wait in the line at the moment. */
  get isFilled(): boolean {
    return this.waited.length >= LEAST_PACKETS_OF_FULL;
  }

  /** Gives the number for a packet that leaves now. */
  number(bytes: number, now: number): number {
    const sequence = this.next++;
    const place = sequence % CAPACITY;
    this.sentAt[place] = now;
    this.sizes[place] = bytes + ENVELOPE_BYTES;
    this.fates[place] = PacketFate.UNKNOWN;
    if (this.probe) this.probe.sentBytes += bytes + ENVELOPE_BYTES;
    return sequence & 0xffff;
  }

  handleReport(packet: RtcpPacket, now: number): void {
    readArrivalReport(packet, (wireSequence, arrivedAt) => {
      const sequence = unwrapSequence(wireSequence, Math.max(0, this.newestReported));
      // Anybody can tell of packets that never left.
      if (sequence >= this.next || sequence < 0 || sequence < this.next - CAPACITY) return;
      this.newestReported = Math.max(this.newestReported, sequence);
      this.handleFate(sequence, arrivedAt);
    });
    if (this.isFull()) this.handleFull(now);
    else if (this.losses.isOver(now)) this.handleLosses(this.losses.take(now), now);
    this.readProbe(now);
  }

  /** Every few milliseconds while there is a limit. */
  tick(now: number): void {
    if (this.probe) this.continueProbe(this.probe, now);
    else if (this.isLimited && now >= this.probeAt && now - this.fullAt >= PROBE_PAUSE_MS) {
      const wanted = (this.limit * MOST_GROWTH * PROBE_MS) / 8;
      const bytes = Math.max(LEAST_PROBE_BYTES, Math.min(MOST_PROBE_BYTES, wanted));
      const lastsMs = PROBE_MS * Math.min(1, MOST_PROBE_BYTES / wanted);
      this.probe = {
        ...{ startedAt: now, lastsMs, bytes, sentBytes: 0, first: this.next, last: Infinity },
        ...{ arrivedBytes: 0, dueAt: 0, carried: 0 },
      };
    }
  }

  private handleFate(sequence: number, arrivedAt: number | undefined): void {
    const place = sequence % CAPACITY;
    const known = this.fates[place];
    // Reports overlap when packets have overtaken each other.
    if (known === PacketFate.ARRIVED) return;
    if (arrivedAt === undefined) {
      if (known === PacketFate.UNKNOWN) this.losses.lost += 1;
      this.fates[place] = PacketFate.LOST;
      return;
    }
    if (known === PacketFate.LOST) this.losses.lost -= 1;
    this.fates[place] = PacketFate.ARRIVED;
    this.losses.arrived += 1;
    this.losses.arrivedBytes += this.sizes[place];
    this.handleArrival(arrivedAt, arrivedAt - this.sentAt[place], this.sizes[place]);
    this.countForProbe(sequence, arrivedAt, this.sizes[place]);
  }

  private handleArrival(arrivedAt: number, delay: number, bytes: number): void {
    this.lastArrivedAt = arrivedAt;
    const ordinaryWait = (LARGE_PACKET_BYTES * 8) / this.limit;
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

  private isFull(): boolean {
    return (
      this.isFilled &&
      FULL_SIGNS.some(({ forMs }, index) => this.lastArrivedAt - this.waitingSince[index] > forMs)
    );
  }

  private handleFull(now: number): void {
    const hasJustBegun = now - this.fullAt > LOSS_PERIOD_MS;
    if (hasJustBegun) {
      this.limitBefore = this.limit;
      this.losses.take(now);
    }
    this.fullAt = now;
    this.probe = undefined;
    if (this.lastArrivedAt - this.waitingSince[0] > LONGEST_FULL_MS && this.losses.part < 0.05) {
      this.quickest.forget();
      this.waited = [];
      this.limit = this.limitBefore;
      return;
    }
    if (now - this.cutAt < CUT_PAUSE_MS) return;
    this.cutAt = now;
    const carried = this.measureWaited();
    if (!this.isLimited) this.enough = Math.max(ENOUGH, carried * ENOUGH_PART);
    this.lower(carried * PART_OF_FULL);
  }

  /** Kilobits a second. */
  private measureWaited(): number {
    const [first, ...others] = this.waited;
    const bytes = others.reduce((sum, packet) => sum + packet.bytes, 0);
    return (bytes * 8) / Math.max(1, this.lastArrivedAt - first.arrivedAt);
  }

  private lower(limit: number): void {
    this.limit = Math.max(LEAST_LIMIT, Math.min(this.limit, limit));
  }

  private handleLosses({ part, kilobits, packets }: Losses, now: number): void {
    // The losses of a full line are told late.
    if (packets < LEAST_PACKETS_OF_LOSS || now - this.fullAt < 2 * LOSS_PERIOD_MS) return;

    if (part >= LEAST_LOSS) this.lossyAt = now;
    this.isLossy = now - this.lossyAt < LONGEST_GOOD_MS;
    if (this.suspicion) {
      const { loss, limit } = this.suspicion;
      this.suspicion = undefined;
      if (part < loss * 0.7) return;
      this.usualLoss = part;
      this.limit = Math.max(this.limit, limit);
      return;
    }
    if (part < this.usualLoss / 2) this.usualLoss = part;
    if (part < TOLERATED_LOSS + this.usualLoss) return;
    this.suspicion = { loss: part, limit: this.limit };
    this.lower(kilobits);
  }

  /** Spread over its time, also when the thread comes to it late. */
  private continueProbe(probe: Probe, now: number): void {
    const { startedAt, lastsMs, bytes } = probe;
    if (now - startedAt > PROBE_ANSWER_MS) {
      this.endProbe(false, now);
      return;
    }
    const due = Math.min(1, (now - startedAt) / lastsMs) * bytes;
    while (probe.sentBytes < due) {
      const { sentBytes } = probe;
      this.sendPadding(due - sentBytes);
      if (probe.sentBytes === sentBytes) {
        // Before the first picture nothing could ever tell that the line carries more, and sound needs no limit.
        this.limit = Infinity;
        this.endProbe(true, now);
        return;
      }
    }
    if (probe.sentBytes >= bytes && probe.last === Infinity) probe.last = this.next - 1;
  }

  private countForProbe(sequence: number, arrivedAt: number, bytes: number): void {
    const { probe } = this;
    if (!probe || sequence < probe.first || sequence > probe.last) return;
    if (probe.dueAt === 0) {
      const usualDelay = this.quickest.least + Math.max(0, this.usualWait);
      probe.dueAt = Math.min(arrivedAt, this.sentAt[sequence % CAPACITY] + usualDelay);
      return;
    }
    probe.arrivedBytes += bytes;
    if (probe.arrivedBytes < probe.bytes / 2) return;
    // A busy browser reads some packets late, and none too early.
    const carried = (probe.arrivedBytes * 8) / Math.max(1, arrivedAt - probe.dueAt);
    probe.carried = Math.max(probe.carried, carried);
  }

  private readProbe(now: number): void {
    const { probe } = this;
    if (!probe || this.newestReported < probe.last) return;

    const limit = Math.min(probe.carried * PART_OF_PROBED, this.limit * MOST_GROWTH);
    const hasGrown = limit > this.limit * LEAST_GROWTH;
    if (hasGrown) this.limit = limit > this.enough ? Infinity : limit;
    this.endProbe(hasGrown, now);
  }

  /** After a success the next one follows at once. */
  private endProbe(hasGrown: boolean, now: number): void {
    this.probe = undefined;
    this.vainProbes = hasGrown ? 0 : this.vainProbes + 1;
    this.probeAt = hasGrown ? now : now + PROBE_PAUSES_MS[Math.min(this.vainProbes, 3) - 1];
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

interface Losses {
  /** From 0 to 1. */
  readonly part: number;
  readonly packets: number;
  /** What has arrived, in a second. */
  readonly kilobits: number;
}

class LossPeriod {
  lost = 0;
  arrived = 0;
  arrivedBytes = 0;
  private beganAt = 0;

  get part(): number {
    return this.lost / Math.max(1, this.lost + this.arrived);
  }

  isOver(now: number): boolean {
    return now - this.beganAt > LOSS_PERIOD_MS;
  }

  take(now: number): Losses {
    const losses = {
      part: this.part,
      packets: this.lost + this.arrived,
      kilobits: (this.arrivedBytes * 8) / Math.max(1, now - this.beganAt),
    };
    this.lost = this.arrived = this.arrivedBytes = 0;
    this.beganAt = now;
    return losses;
  }
}
