import { LONGEST_GOOD_MS } from "./line-losses.ts";

/** From so many of 256 packets on. */
const LEAST_LOST = 4;

/** What was repeated doesn't count as lost: the few that are lost twice tell that the line is still bad. */
const LEAST_LOST_TWICE = 1;

/**
 * On a line that loses packets what is said leaves twice, each piece the second time along with the next one. Browsers pass
 * over what they have already, and few are lost both times.
 */
export class SoundRepeats {
  /** As they left, by SSRC: to encrypt one anew would give the key away. */
  private readonly newest = new Map<number, Buffer>();
  private endsAt = -Infinity;

  /** How much sound the browser has lost. */
  handleReport(lostOf256: number, now: number): void {
    const least = now < this.endsAt ? LEAST_LOST_TWICE : LEAST_LOST;
    if (lostOf256 >= least) this.endsAt = now + LONGEST_GOOD_MS;
  }

  /** Takes what leaves now, and answers what goes along with it. */
  take(ssrc: number, datagram: Buffer, now: number): Buffer | undefined {
    // In a full room thousands leave in a second, and each that is kept even for a moment is dear to clear away.
    if (now >= this.endsAt) {
      if (this.newest.size > 0) this.newest.clear();
      return undefined;
    }
    const earlier = this.newest.get(ssrc);
    this.newest.set(ssrc, datagram);
    return earlier;
  }

  forget(ssrc: number): void {
    this.newest.delete(ssrc);
  }
}
