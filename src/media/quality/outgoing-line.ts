/** From 0 to 51, as H.264 counts how coarsely a picture is drawn: from here on everybody sees it. */
const COARSE = 28;
const FINE_AGAIN = 26;

/** Kilobits a second, as the service judges the line the other way. */
const POOR_LINE = 400;
/** Encoders keep a little below what they may take. */
const PART_OF_WANTED = 0.7;

/** Over less time a single picture says too much. */
const LEAST_PERIOD_MS = 1500;
/** A camera begins with coarse pictures on every line. */
const LONGEST_BEGINNING_MS = 5000;

/** What a picture's encoder has done so far, and what it may take, in kilobits a second. */
export interface EncodedPictures {
  readonly framesEncoded: number;
  readonly qpSum: number;
  /** By what the browser takes its line for. That sinks to hardly anything for a picture that stands still, too. */
  readonly allowed: number;
  /** By what was asked for, and what the lines of the others carry. */
  readonly wanted: number;
}

/** Tells whether the own picture suffers from what the line to the service carries. Not every browser says so. */
export class OutgoingLine {
  isPoor = false;
  private previous = { framesEncoded: 0, qpSum: 0 };
  private readAt = -Infinity;
  private coarseSince = Infinity;

  handlePictures(pictures: EncodedPictures): void {
    const now = performance.now();
    if (now - this.readAt < LEAST_PERIOD_MS) return;

    const frames = pictures.framesEncoded - this.previous.framesEncoded;
    const coarseness = frames > 0 ? (pictures.qpSum - this.previous.qpSum) / frames : 0;
    this.previous = pictures;
    this.readAt = now;
    const isHeldBack = pictures.allowed < Math.min(POOR_LINE, pictures.wanted * PART_OF_WANTED);
    const isCoarse = isHeldBack && coarseness > (this.isPoor ? FINE_AGAIN : COARSE);
    this.coarseSince = isCoarse ? Math.min(this.coarseSince, now) : Infinity;
    this.isPoor = now - this.coarseSince > LONGEST_BEGINNING_MS;
  }
}
