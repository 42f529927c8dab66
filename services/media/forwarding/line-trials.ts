/** After the line was last full. */
const PAUSE_MS = 1000;
/** After trials in vain, one after the other: each makes a voice wait a little. */
const LONGER_PAUSES_MS = [2000, 4000, 5000] as const;
const TRIAL_MS = 60;
/** Less says nothing about a line. */
const LEAST_BYTES = 1500;
/** On wide lines a shorter burst tells as much. */
const MOST_BYTES = 40_000;
const ANSWER_MS = 1500;
/** Some is left free, as the burst was short. */
const PART_OF_CARRIED = 0.85;
/** Each trial asks for so much more than the limit, and may find no more. */
const MOST_GROWTH = 1.8;
/** Less is no success. */
const LEAST_GROWTH = 1.05;

/** A burst that tries whether the line carries more. */
interface Trial {
  readonly startedAt: number;
  readonly lastsMs: number;
  /** Sound and pictures that leave meanwhile count, too: beside so much padding they would wait in the line. */
  readonly bytes: number;
  sentBytes: number;
  readonly first: number;
  /** Known once all of it has left. */
  last: number;
  arrivedBytes: number;
  /** When the first packet would have arrived if nothing had held it up. */
  dueAt: number;
  /** Kilobits a second. */
  carried: number;
}

/** While there is a limit, short bursts of padding try whether the line carries more by now. How fast one arrives is the answer. */
export class LineTrials {
  private trial: Trial | undefined;
  private nextAt = 0;
  private vainCount = 0;
  private newestSequence = -1;

  /** `sendPadding` sends up to so many bytes, unless nothing could carry them. */
  constructor(private readonly sendPadding: (bytes: number) => void) {}

  get areRunning(): boolean {
    return this.trial !== undefined;
  }

  handleSent(sequence: number, bytes: number): void {
    this.newestSequence = sequence;
    if (this.trial) this.trial.sentBytes += bytes;
  }

  /** `usualDelay` is how long packets take that nothing holds up. */
  handleArrival(
    packet: { sequence: number; sentAt: number; arrivedAt: number; bytes: number },
    usualDelay: number,
  ): void {
    const { trial } = this;
    const { sequence, sentAt, arrivedAt, bytes } = packet;
    if (!trial || sequence < trial.first || sequence > trial.last) return;
    if (trial.dueAt === 0) {
      trial.dueAt = Math.min(arrivedAt, sentAt + usualDelay);
      return;
    }
    trial.arrivedBytes += bytes;
    if (trial.arrivedBytes < trial.bytes / 2) return;
    // A busy browser reads some packets late, and none too early.
    const carried = (trial.arrivedBytes * 8) / Math.max(1, arrivedAt - trial.dueAt);
    trial.carried = Math.max(trial.carried, carried);
  }

  /** The line is full, which is an answer already. */
  stop(): void {
    this.trial = undefined;
  }

  /** Every few milliseconds while there is a limit. */
  tick(limit: number, fullAt: number, now: number): number {
    if (this.trial) return this.goOn(this.trial, limit, now);
    if (now >= this.nextAt && now - fullAt >= PAUSE_MS) this.begin(limit, now);
    return limit;
  }

  /** With each report. `newestReported` is the newest packet of which the browser has told. */
  chooseLimit(limit: number, newestReported: number, now: number): number {
    const { trial } = this;
    if (!trial || newestReported < trial.last) return limit;

    const found = Math.min(trial.carried * PART_OF_CARRIED, limit * MOST_GROWTH);
    const hasGrown = found > limit * LEAST_GROWTH;
    this.end(hasGrown, now);
    return hasGrown ? found : limit;
  }

  private begin(limit: number, now: number): void {
    const wanted = (limit * MOST_GROWTH * TRIAL_MS) / 8;
    this.trial = {
      startedAt: now,
      lastsMs: TRIAL_MS * Math.min(1, MOST_BYTES / wanted),
      bytes: Math.max(LEAST_BYTES, Math.min(MOST_BYTES, wanted)),
      sentBytes: 0,
      first: this.newestSequence + 1,
      last: Infinity,
      arrivedBytes: 0,
      dueAt: 0,
      carried: 0,
    };
  }

  /** Spread over its time, also when the thread comes to it late. */
  private goOn(trial: Trial, limit: number, now: number): number {
    const { startedAt, lastsMs, bytes } = trial;
    if (now - startedAt > ANSWER_MS) {
      this.end(false, now);
      return limit;
    }
    const due = Math.min(1, (now - startedAt) / lastsMs) * bytes;
    while (trial.sentBytes < due) {
      const { sentBytes } = trial;
      this.sendPadding(due - sentBytes);
      if (trial.sentBytes === sentBytes) {
        // Before the first picture nothing could ever tell that the line carries more, and sound needs no limit.
        this.end(true, now);
        return Infinity;
      }
    }
    if (trial.sentBytes >= bytes && trial.last === Infinity) trial.last = this.newestSequence;
    return limit;
  }

  /** After a success the next one follows at once. */
  private end(hasGrown: boolean, now: number): void {
    this.trial = undefined;
    this.vainCount = hasGrown ? 0 : this.vainCount + 1;
    this.nextAt = hasGrown ? now : now + LONGER_PAUSES_MS[Math.min(this.vainCount, 3) - 1];
  }
}
