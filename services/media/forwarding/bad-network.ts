import { setInterval, setTimeout } from "../../unattended.ts";

const WORK_PAUSE_MS = 2;

/** What becomes of datagrams in either direction, and of the threads. Tests switch it on. */
export interface Disturbance {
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
  lostPercent: 0,
  doubledPercent: 0,
  delayMs: 0,
  roundTripMs: 0,
  busyPercent: 0,
};

export function deliverBadly(disturbance: Disturbance, deliver: () => void): void {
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
