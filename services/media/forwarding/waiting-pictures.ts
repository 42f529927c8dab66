import { ENVELOPE_BYTES, type Line } from "./line.ts";

/** Older pictures are worth nothing in a call: a new one is nearer than the end of the queue. */
const LONGEST_WAIT_MS = 800;
/** A key frame is as large as many others. Dropped, it would only bring the next one. */
const LONGEST_WAIT_OF_KEY_FRAME_MS = 2000;

/** Pictures may leave a little faster than the limit for a while, as key frames do. */
const PART_OF_LIMIT = 1.1;
/** Of what sound leaves of the limit, while packets wait in the line: so it empties itself. */
const PART_OF_FILLED = 0.5;

/** After a pause nothing more than this leaves at once. */
const MOST_CREDIT_BYTES = 1500;
/** Sound alone may be more than the line carries, and pictures can't pay for ever. */
const LONGEST_DEBT_MS = 400;

/** A part of a picture, or its repair. It is numbered when it leaves: what is dropped before has never been there. */
export interface WaitingPacket {
  readonly bytes: number;
  /** The stream that it belongs to. */
  readonly stream: PictureStream;
  /** The number of the lost packet in whose place it goes. */
  readonly lostSequence?: number;
  leave(): void;
}

export interface PictureStream {
  /** What waited is gone. */
  skip(): void;
}

interface Entry {
  readonly packet: WaitingPacket;
  readonly since: number;
}

/** Pictures on their way to one browser wait here while its line is narrow, so that sound overtakes them. */
export class WaitingPictures {
  private readonly repairs: Entry[] = [];
  private readonly parts: Entry[] = [];
  /** Bytes that may leave. The debts of what has left stay while nothing waits. */
  private credit = 0;
  private countedAt = 0;
  /** When a stream last had to begin anew, with a key frame. */
  private begunAt = -Infinity;

  constructor(private readonly line: Line) {}

  add(packet: WaitingPacket, now: number): void {
    const queue = packet.lostSequence === undefined ? this.parts : this.repairs;
    if (queue === this.repairs && this.isWaiting(packet)) return;
    queue.push({ packet, since: now });
    this.release(now);
  }

  /** Sound waits for nothing, and takes from what pictures may send. */
  countSound(bytes: number): void {
    this.credit -= (bytes + ENVELOPE_BYTES) * (this.line.isFilled ? PART_OF_FILLED : 1);
  }

  /** Every few milliseconds while there is a limit, and once after it. */
  release(now: number): void {
    this.earn(now);
    const oldest = this.repairs[0] ?? this.parts[0];
    const isBeginning = now - this.begunAt < 2 * LONGEST_WAIT_OF_KEY_FRAME_MS;
    const longestWait = isBeginning ? LONGEST_WAIT_OF_KEY_FRAME_MS : LONGEST_WAIT_MS;
    if (oldest && now - oldest.since > longestWait) this.skipAll(now);
    while (!this.line.isLimited || this.credit > 0) {
      const next = this.repairs.shift() ?? this.parts.shift();
      if (!next) return;
      this.credit -= next.packet.bytes + ENVELOPE_BYTES;
      next.packet.leave();
    }
  }

  /** The stream goes on with something else. */
  forget(stream: PictureStream, now: number): void {
    this.begunAt = now;
    for (const queue of [this.repairs, this.parts]) {
      const others = queue.filter(({ packet }) => packet.stream !== stream);
      if (others.length < queue.length) queue.splice(0, queue.length, ...others);
    }
  }

  private skipAll(now: number): void {
    this.begunAt = now;
    const streams = new Set([...this.repairs, ...this.parts].map(({ packet }) => packet.stream));
    this.repairs.length = 0;
    this.parts.length = 0;
    for (const stream of streams) stream.skip();
  }

  private isWaiting({ stream, lostSequence }: WaitingPacket): boolean {
    return this.repairs.some(
      ({ packet }) => packet.stream === stream && packet.lostSequence === lostSequence,
    );
  }

  private earn(now: number): void {
    const { isLimited, isFilled, limit } = this.line;
    const kilobits = isLimited ? limit * (isFilled ? PART_OF_FILLED : PART_OF_LIMIT) : 0;
    const bytesPerMs = kilobits / 8;
    const credit = Math.max(this.credit, -LONGEST_DEBT_MS * bytesPerMs);
    this.credit = Math.min(MOST_CREDIT_BYTES, credit + (now - this.countedAt) * bytesPerMs);
    this.countedAt = now;
  }
}
