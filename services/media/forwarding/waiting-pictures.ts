import { ENVELOPE_BYTES, type Line } from "./line.ts";

/** Older pictures are worth nothing in a call: a new one is nearer than the end of the queue. */
const LONGEST_WAIT_MS = 800;
/** A key frame is as large as many others. Dropped, it would only bring the next one. */
const LONGEST_WAIT_OF_KEY_FRAME_MS = 2000;
/** A page of text is large, and comes once. */
const LONGEST_WAIT_OF_SCREEN_MS = 30_000;
const SHORT_WAIT_MS = 300;
/** With more behind a page, the screen moves faster than the line carries it, and a new page is there sooner. */
const LONGEST_BACKLOG_MS = 10_000;

/** A large page of text takes a third of them. Made-up pictures could grow for ever, and all leave at once. */
const MAX_PACKETS = 3000;

/** Pictures may leave a little faster than the limit for a while, as key frames do. */
const PART_OF_LIMIT = 1.1;
/** Of what sound leaves of the limit, while packets wait in the line: so it empties itself. */
const PART_OF_FILLED = 0.5;
/** Behind so much none leave. */
const LONGEST_WAIT_IN_LINE_MS = 400;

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
  /** Whether its picture ends with it. */
  readonly isLast?: boolean;
  leave(): void;
}

export interface PictureStream {
  readonly isScreen: boolean;
  /** What waited is gone. */
  skip(): void;
}

interface Entry {
  readonly packet: WaitingPacket;
  readonly since: number;
}

/**
 * Pictures on their way to one browser wait here while its line is narrow, so that sound overtakes them. Shared screens go
 * before cameras: who can't read them misses more.
 */
export class WaitingPictures {
  private readonly screens = new Queue();
  private readonly cameras = new Queue();
  /** Bytes that may leave. The debts of what has left stay while nothing waits. */
  private credit = 0;
  private countedAt = 0;
  /** When a camera's stream last had to begin anew, with a key frame. */
  private begunAt = -Infinity;

  constructor(private readonly line: Line) {}

  /** Whether a screen takes all that the line carries for longer than a moment. */
  hasLateScreen(now: number): boolean {
    const { oldestSince = now } = this.screens;
    return now - oldestSince > SHORT_WAIT_MS;
  }

  add(packet: WaitingPacket, now: number): void {
    this.queueOf(packet.stream).add(packet, now);
    this.release(now);
  }

  /** Sound waits for nothing, and takes from what pictures may send. */
  countSound(bytes: number): void {
    this.credit -= (bytes + ENVELOPE_BYTES) * Math.min(1, this.part);
  }

  /** Every few milliseconds while there is a limit, and once after it. */
  release(now: number): void {
    this.earn(now);
    const isBeginning = now - this.begunAt < 2 * LONGEST_WAIT_OF_KEY_FRAME_MS;
    const longestWait = isBeginning ? LONGEST_WAIT_OF_KEY_FRAME_MS : LONGEST_WAIT_MS;
    this.screens.skipLate(now - LONGEST_WAIT_OF_SCREEN_MS);
    if (this.cameras.skipLate(now - longestWait)) this.begunAt = now;
    while (!this.line.isLimited || this.credit > 0) {
      const next = this.screens.take() ?? this.cameras.take();
      if (!next) return;
      this.credit -= next.bytes + ENVELOPE_BYTES;
      next.leave();
      if (next.isLast && next.stream.isScreen) {
        this.screens.skipLong((this.line.limit / 8) * LONGEST_BACKLOG_MS);
      }
    }
  }

  /** The stream goes on with something else. */
  forget(stream: PictureStream, now: number): void {
    if (!stream.isScreen) this.begunAt = now;
    this.queueOf(stream).forget(stream);
  }

  private get part(): number {
    const { wait } = this.line;
    if (wait === 0) return PART_OF_LIMIT;
    return wait < LONGEST_WAIT_IN_LINE_MS ? PART_OF_FILLED : 0;
  }

  private queueOf({ isScreen }: PictureStream): Queue {
    return isScreen ? this.screens : this.cameras;
  }

  private earn(now: number): void {
    const { isLimited, limit } = this.line;
    const kilobits = isLimited ? limit * this.part : 0;
    const bytesPerMs = kilobits / 8;
    const credit = Math.max(this.credit, -LONGEST_DEBT_MS * bytesPerMs);
    this.credit = Math.min(MOST_CREDIT_BYTES, credit + (now - this.countedAt) * bytesPerMs);
    this.countedAt = now;
  }
}

/** Repairs go first: without them nothing of what follows can be seen. */
class Queue {
  private repairs: Entry[] = [];
  private parts: Entry[] = [];
  private partBytes = 0;

  get oldestSince(): number | undefined {
    return (this.repairs[0] ?? this.parts[0])?.since;
  }

  add(packet: WaitingPacket, now: number): void {
    const entry = { packet, since: now };
    if (packet.lostSequence === undefined) {
      this.parts.push(entry);
      this.partBytes += packet.bytes;
    } else if (!this.isWaiting(packet)) this.repairs.push(entry);
    if (this.repairs.length + this.parts.length > MAX_PACKETS) this.skipAll();
  }

  take(): WaitingPacket | undefined {
    const repair = this.repairs.shift();
    if (repair) return repair.packet;

    const part = this.parts.shift()?.packet;
    this.partBytes -= part?.bytes ?? 0;
    return part;
  }

  /** Drops everything if some of it has waited since then. Answers whether that was so. */
  skipLate(since: number): boolean {
    const { oldestSince } = this;
    if (oldestSince === undefined || oldestSince >= since) return false;

    this.skipAll();
    return true;
  }

  /** Drops everything if that is more. */
  skipLong(mostBytes: number): void {
    if (this.partBytes > mostBytes) this.skipAll();
  }

  forget(stream: PictureStream): void {
    const isOther = ({ packet }: Entry) => packet.stream !== stream;
    this.repairs = this.repairs.filter(isOther);
    this.parts = this.parts.filter(isOther);
    this.partBytes = this.parts.reduce((sum, { packet }) => sum + packet.bytes, 0);
  }

  private skipAll(): void {
    const streams = new Set([...this.repairs, ...this.parts].map(({ packet }) => packet.stream));
    this.repairs = [];
    this.parts = [];
    this.partBytes = 0;
    for (const stream of streams) stream.skip();
  }

  private isWaiting({ stream, lostSequence }: WaitingPacket): boolean {
    return this.repairs.some(
      ({ packet }) => packet.stream === stream && packet.lostSequence === lostSequence,
    );
  }
}
