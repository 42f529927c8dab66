import { getSteadyTime } from "../timing/steady-clock.ts";

interface Window {
  start: number;
  count: number;
}

export interface ThrottleLimits {
  readonly windowMs: number;
  readonly maxCount: number;
}

/** Beyond this many different lines the counters start anew, so that they don't grow for ever. */
const MAX_LINES = 1000;

/** Keeps a line that repeats itself, or a storm of lines, from filling the reports. */
export class LineThrottle {
  private all: Window = { start: 0, count: 0 };
  private readonly lines = new Map<string, Window>();

  /** Counts the line and answers whether it may pass. */
  accept(lineKey: string, forAll: ThrottleLimits, forLine: ThrottleLimits): boolean {
    const now = getSteadyTime();
    if (now - this.all.start > forAll.windowMs) this.all = { start: now, count: 0 };
    this.all.count++;
    if (this.all.count > forAll.maxCount) return false;

    const line = this.lines.get(lineKey);
    if (!line || now - line.start > forLine.windowMs) {
      if (this.lines.size >= MAX_LINES) this.lines.clear();
      this.lines.set(lineKey, { start: now, count: 1 });
      return true;
    }
    if (line.count >= forLine.maxCount) return false;

    line.count++;
    return true;
  }
}
