/** A text is typed the quicker the more of it waits: most of it stands there after a second or two. */
const PACE_MS = 750;
const MIN_STEP_MS = 40;
const MAX_STEP_MS = 150;

/** Hands over a text piece by piece, as if somebody typed it. */
export class TypeWriter {
  /** Whole characters: some take two places. */
  private waiting: string[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly onTyping: (text: string) => void) {}

  add(text: string): void {
    this.waiting.push(...text);
    if (this.timer === undefined) this.type();
  }

  /** What has not been typed yet is dropped. */
  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waiting = [];
  }

  private type(): void {
    const { length } = this.waiting;
    this.timer = undefined;
    if (length === 0) return;

    const pause = Math.min(Math.max((2 * PACE_MS) / length, MIN_STEP_MS), MAX_STEP_MS);
    this.timer = setTimeout(() => this.type(), pause);
    this.onTyping(this.waiting.splice(0, Math.ceil((length * pause) / PACE_MS)).join(""));
  }
}
