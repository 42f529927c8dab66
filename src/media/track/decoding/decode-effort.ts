import type { ScopedLogger } from "../../base/reports/logger.ts";

const CHECK_INTERVAL_MS = 5000;
const MAX_LEVEL = 4;
/** Pictures are timed with 90,000 ticks a second. */
const MAX_DELAY_TICKS = 90_000;

/**
 * How much a slow machine decodes. Level 1 draws only half of the pictures, 2 decodes the first half of
 * each group, 3 its key frame alone, and 4 nothing, until the decoder has got rid of what it has.
 */
export class DecodeEffort {
  private currentLevel = 0;
  private lastCheckTime = 0;
  private lastBacklog = 0;

  constructor(private readonly log: ScopedLogger) {}

  get level(): number {
    return this.currentLevel;
  }

  get isCheckDue(): boolean {
    return Date.now() - this.lastCheckTime > CHECK_INTERVAL_MS;
  }

  /** `position` counts from the key frame, `groupLength` is that of the group before. */
  isWanted(position: number, groupLength: number): boolean {
    // Nothing decoded means no further check: without this the picture would stand still for ever.
    if (this.currentLevel === MAX_LEVEL && this.isCheckDue)
      this.change(-1, "the decoder has rested");

    if (this.currentLevel < 2) return true;
    if (this.currentLevel === 2) return position <= groupLength >> 1;
    return this.currentLevel === 3 && position === 0;
  }

  /** For decoders that tell of each picture: the backlog must not grow. */
  checkDowngradeByFrameDiff(givenFrames: number, decodedFrames: number): void {
    const backlog = givenFrames - decodedFrames;
    const isGrowing = backlog > this.lastBacklog;
    this.lastBacklog = backlog;
    this.change(isGrowing ? 1 : -1, `${backlog} pictures wait`);
  }

  /** For those that drop pictures: what comes out must not be older than a second. */
  checkDowngradeByTimestampDiff(lastGiven: number, lastDecoded: number): void {
    const delay = lastGiven - lastDecoded;
    this.change(delay > MAX_DELAY_TICKS ? 1 : -1, `pictures are ${delay} ticks late`);
  }

  private change(step: number, reason: string): void {
    this.lastCheckTime = Date.now();
    const level = Math.min(Math.max(this.currentLevel + step, 0), MAX_LEVEL);
    if (level === this.currentLevel) return;

    this.log.debug(`downgrade level ${this.currentLevel} to ${level}: ${reason}`);
    this.currentLevel = level;
  }
}
