import { readArrivalReport } from "./arrival-report.ts";
import { FullLine } from "./full-line.ts";
import { LineLosses } from "./line-losses.ts";
import { LineTrials } from "./line-trials.ts";
import type { RtcpPacket } from "./rtcp.ts";
import { unwrapSequence } from "./rtp-packet.ts";

/** How many packets may be on their way, or not yet reported. A power of two. */
const CAPACITY = 4096;
/** What headers and encryption add to each packet. For sound that is as much as itself. */
export const ENVELOPE_BYTES = 60;

/** Kilobits a second: one voice in poor quality. With less, nobody would be heard, and nothing could tell that it got better. */
const LEAST_LIMIT = 30;
/** A line that carries so much, and more than what last filled it by some, needs no limit any more. */
const ENOUGH = 3000;
const ENOUGH_PART = 1.5;

/** A line that wasn't full for so long becomes so anew. Its losses are told late, and say nothing of it for twice as long. */
const FULL_PERIOD_MS = 1000;

const PacketFate = { UNKNOWN: 0, LOST: 1, ARRIVED: 2 } as const;

/**
 * How much the line to one browser carries. All packets that leave are numbered, and the browser tells several times a
 * second when each of them arrived.
 *
 * - While packets arrive as quickly as ever, there is no limit.
 * - A line that is full (`full-line.ts`) gets a limit a little below what it carries.
 * - While there is one, trials (`line-trials.ts`) find out whether the line carries more by now.
 * - Losses without waiting (`line-losses.ts`) lower it as well, for as long as that helps.
 */
export class Line {
  private next = 0;
  private readonly sentAt = new Float64Array(CAPACITY);
  private readonly sizes = new Uint16Array(CAPACITY);
  private readonly fates = new Uint8Array(CAPACITY);
  private newestReported = -1;

  private currentLimit = Infinity;
  private enough = ENOUGH;
  private fullAt = -Infinity;
  private readonly full = new FullLine();
  private readonly losses = new LineLosses();
  private readonly trials: LineTrials;

  /** `sendPadding` sends up to so many bytes, unless nothing could carry them. */
  constructor(sendPadding: (bytes: number) => void) {
    this.trials = new LineTrials(sendPadding);
  }

  /** Kilobits a second that may leave; Infinity without a limit. */
  get limit(): number {
    return this.currentLimit;
  }

  get isLimited(): boolean {
    return this.currentLimit !== Infinity;
  }

  /** In milliseconds: how long packets wait in the line at the moment. */
  get wait(): number {
    return this.full.wait;
  }

  /** Whether packets get lost also while none has to wait. True until the browser tells of it. */
  get isLossy(): boolean {
    return this.losses.isLossy;
  }

  /** Which part of the packets got lost since this was asked last, from 0 to 1. */
  takeLoss(): number {
    return this.losses.takePart();
  }

  /** Gives the number for a packet that leaves now. */
  number(bytes: number, now: number): number {
    const sequence = this.next++;
    const place = sequence % CAPACITY;
    this.sentAt[place] = now;
    this.sizes[place] = bytes + ENVELOPE_BYTES;
    this.fates[place] = PacketFate.UNKNOWN;
    this.trials.handleSent(sequence, bytes + ENVELOPE_BYTES);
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
    if (this.full.isFull) this.handleFull(now);
    else {
      const wasFull = now - this.fullAt < 2 * FULL_PERIOD_MS;
      this.setLimit(this.losses.chooseLimit(this.limit, wasFull, now));
    }
    const found = this.trials.chooseLimit(this.limit, this.newestReported, now);
    if (found > this.limit) this.setLimit(found > this.enough ? Infinity : found);
  }

  /** Every few milliseconds while there is a limit. */
  tick(now: number): void {
    if (this.isLimited) this.setLimit(this.trials.tick(this.limit, this.fullAt, now));
  }

  private handleFate(sequence: number, arrivedAt: number | undefined): void {
    const place = sequence % CAPACITY;
    const known = this.fates[place];
    // Reports overlap when packets have overtaken each other.
    if (known === PacketFate.ARRIVED) return;
    if (arrivedAt === undefined) {
      if (known === PacketFate.UNKNOWN) this.losses.handleLost();
      this.fates[place] = PacketFate.LOST;
      return;
    }
    if (known === PacketFate.LOST) this.losses.handleFound();
    this.fates[place] = PacketFate.ARRIVED;
    const [sentAt, bytes] = [this.sentAt[place], this.sizes[place]];
    this.losses.handleArrived(bytes);
    this.full.handleArrival(sentAt, arrivedAt, bytes, this.limit);
    // In a full room this is asked a hundred thousand times a second, and each record would be one more to clear away.
    if (!this.trials.areRunning) return;
    this.trials.handleArrival({ sequence, sentAt, arrivedAt, bytes }, this.full.usualDelay);
  }

  private handleFull(now: number): void {
    if (now - this.fullAt > FULL_PERIOD_MS) {
      this.full.begin(this.limit);
      this.losses.begin(now);
    }
    this.fullAt = now;
    this.trials.stop();
    const limit = this.full.chooseLimit(this.limit, this.losses.part, now);
    if (!this.isLimited && limit !== Infinity) {
      this.enough = Math.max(ENOUGH, this.full.carried * ENOUGH_PART);
    }
    this.setLimit(limit);
  }

  private setLimit(limit: number): void {
    this.currentLimit = Math.max(LEAST_LIMIT, limit);
  }
}
