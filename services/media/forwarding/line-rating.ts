/** Kilobits a second: with less, pictures are small or stand still. */
const NARROW = 400;
const WIDE_AGAIN = 600;

/** What a line carries goes up and down: so long it has to have had room for a conversation. */
const TALKING_AGAIN_MS = 6000;

/** From this part on, listeners hear gaps in what somebody says. */
const LOST_VOICE = 0.08;
/** What goes to a browser leaves twice where packets get lost, and with this part of them as much sound is missing. */
const LOST_PACKETS = 0.28;
/** On a narrow line a few seconds are worse than others, and a short break is soon over. */
const WATCHED_PERIODS = 4;
const LOSSY_PERIODS = 2;

/** How somebody's line has done since the last figures. */
export interface LineUse {
  /** Kilobits a second that it carries to the browser. */
  readonly limit: number;
  /** Whether it carries pictures there. */
  readonly isWatching: boolean;
  /** When there was last no room for two voices. */
  readonly leftOutAt: number;
  /** Parts of what came from there, and of what went there, from 0 to 1. */
  readonly lostVoice: number;
  readonly lostPackets: number;
}

/**
 * Says whether somebody's line is too poor for the call, in either direction. Each has a line to the service, so it is known
 * whose it is. What the page alone can tell, whether its own camera suffers, it adds itself.
 */
export class LineRating {
  private isNarrow = false;
  /** The last periods, the newest first. */
  private lossyPeriods: readonly boolean[] = [];

  /** With each figures, every other second. */
  isPoor(use: LineUse, now: number): boolean {
    // In between it stays as it was.
    this.isNarrow = use.isWatching && use.limit < (this.isNarrow ? WIDE_AGAIN : NARROW);
    const isLeavingOut = now - use.leftOutAt < TALKING_AGAIN_MS;
    const isLosing = use.lostVoice >= LOST_VOICE || use.lostPackets >= LOST_PACKETS;
    this.lossyPeriods = [isLosing, ...this.lossyPeriods].slice(0, WATCHED_PERIODS);
    const isLossy = this.lossyPeriods.filter(Boolean).length >= LOSSY_PERIODS;
    return this.isNarrow || isLeavingOut || isLossy;
  }
}
