import { setInterval, setTimeout } from "../../unattended.ts";

const WORK_PAUSE_MS = 2;

/** After a download has lost something it lets this part of the queue empty itself, and fills it again by and by. */
const DOWNLOAD_PAUSE_PART = 0.35;
const DOWNLOAD_PERIOD_MS = 9000;

/** What each datagram brings along on its way. */
const HEADER_BYTES = 28;

/** What becomes of datagrams in either direction, and of the threads. Tests switch it on. */
export interface Disturbance {
  /** Whose datagrams; missing, those of everybody. */
  readonly userId?: string;
  /** What the line towards a person carries in a second. 0 lets nothing through. */
  readonly kilobits: number;
  /** The same for what comes from there. */
  readonly uplinkKilobits: number;
  /** What a line can't take at once waits for so long at most. The rest is lost. */
  readonly queueMs: number;
  /** How long packets towards a person wait at most behind what others at home download; 0 without a download. */
  readonly downloadMs: number;
  readonly lostPercent: number;
  readonly doubledPercent: number;
  /** Each datagram waits up to this long, so that some overtake others. */
  readonly delayMs: number;
  /** What a question and its answer take longer, in good order. */
  readonly roundTripMs: number;
  /** How much of its time a thread has something else to do. */
  readonly busyPercent: number;
}

export const GOOD_NETWORK: Disturbance = {
  kilobits: Infinity,
  uplinkKilobits: Infinity,
  queueMs: 300,
  downloadMs: 0,
  lostPercent: 0,
  doubledPercent: 0,
  delayMs: 0,
  roundTripMs: 0,
  busyPercent: 0,
};

/** Between the service and the people in calls. */
export class BadNetwork {
  private disturbance = GOOD_NETWORK;
  private readonly lines = new Map<string, { to: NarrowLine; from: NarrowLine }>();

  /** What waits already arrives in its turn. */
  change(disturbance: Disturbance): void {
    this.disturbance = disturbance;
  }

  carry(
    direction: "to" | "from",
    userId: string | undefined,
    bytes: number,
    deliver: () => void,
  ): void {
    const isBad = !this.disturbance.userId || this.disturbance.userId === userId;
    const disturbance = isBad ? this.disturbance : GOOD_NETWORK;
    const { kilobits, uplinkKilobits, queueMs, downloadMs } = disturbance;
    const line = this.lineOf(userId ?? "")[direction];
    if (direction === "to" && downloadMs > 0) line.download(downloadMs);
    line.carry(bytes, direction === "to" ? kilobits : uplinkKilobits, queueMs, () =>
      deliverBadly(disturbance, deliver),
    );
  }

  private lineOf(userId: string) {
    const line = this.lines.get(userId) ?? { to: new NarrowLine(), from: new NarrowLine() };
    this.lines.set(userId, line);
    return line;
  }
}

/** How long packets wait where somebody else's download keeps a line's queue filled, all in milliseconds. */
export function waitBehindDownload(longestWaitMs: number, now: number): number {
  const left = 1 - (now % DOWNLOAD_PERIOD_MS) / DOWNLOAD_PERIOD_MS;
  return longestWaitMs * (1 - DOWNLOAD_PAUSE_PART * left ** 3);
}

/** Carries one datagram after the other. */
class NarrowLine {
  private readonly waiting: (() => void)[] = [];
  private freeAt = 0;

  /** Others have filled the line up to now, and waited for nobody. */
  download(longestWaitMs: number): void {
    const now = performance.now();
    this.freeAt = Math.max(this.freeAt, now + waitBehindDownload(longestWaitMs, now));
  }

  carry(bytes: number, kilobits: number, queueMs: number, deliver: () => void): void {
    const now = performance.now();
    const startsAt = Math.max(now, this.freeAt);
    if (kilobits === 0 || startsAt - now > queueMs) return;

    this.freeAt = startsAt + ((bytes + HEADER_BYTES) * 8) / kilobits;
    if (this.freeAt === now && this.waiting.length === 0) {
      deliver();
      return;
    }
    this.waiting.push(deliver);
    // Timers may change places: each lets the first one go.
    setTimeout(() => this.waiting.shift()!(), this.freeAt - now);
  }
}

function deliverBadly(disturbance: Disturbance, deliver: () => void): void {
  const { lostPercent, doubledPercent, delayMs, roundTripMs } = disturbance;
  if (happens(lostPercent)) return;

  const times = happens(doubledPercent) ? 2 : 1;
  for (let time = 0; time < times; time += 1) {
    const delay = roundTripMs / 2 + Math.random() * delayMs;
    if (delay > 0) setTimeout(deliver, delay);
    else deliver();
  }
}

/** Keeps a thread from its work, as too many packets do. */
export function occupy(busyPercent: number): NodeJS.Timeout | undefined {
  if (busyPercent === 0) return undefined;

  const startedAt = performance.now();
  let pausedMs = 0;
  let pausedAt = startedAt;
  return setInterval(() => {
    pausedMs += performance.now() - pausedAt;
    // On a busy machine pauses take longer than they should, and the work after them, too.
    const workEndsAt = startedAt + (pausedMs * 100) / (100 - busyPercent);
    while (performance.now() < workEndsAt);
    pausedAt = performance.now();
  }, WORK_PAUSE_MS);
}

function happens(percent: number): boolean {
  return Math.random() * 100 < percent;
}
