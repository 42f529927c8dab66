/** What becomes of datagrams in either direction. Tests switch it on. */
export interface Disturbance {
  readonly lostPercent: number;
  readonly doubledPercent: number;
  /** Each datagram waits up to this long, so that some overtake others. */
  readonly delayMs: number;
  /** What a question and its answer take longer, in good order. */
  readonly roundTripMs: number;
}

export const GOOD_NETWORK: Disturbance = {
  lostPercent: 0,
  doubledPercent: 0,
  delayMs: 0,
  roundTripMs: 0,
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

function happens(percent: number): boolean {
  return Math.random() * 100 < percent;
}
