import type { Downlink } from "./downlink.ts";
import { choosePictureSizes, shareLine } from "./line-shares.ts";
import { ENVELOPE_BYTES, type Line } from "./line.ts";
import { Rate } from "./rate.ts";
import type { RtcpPacket } from "./rtcp.ts";
import type { Source } from "./source.ts";
import { ChosenVoices, type Voice } from "./voices.ts";
import { WaitingPictures } from "./waiting-pictures.ts";
import { setInterval } from "../../unattended.ts";

/** How often it is looked whether something may leave over a narrow line. */
const NARROW_TICK_MS = 5;

/** Kilobits a second. Of a narrower line, sound that is sent twice takes too much from the pictures. */
const ENOUGH_FOR_REPEATS = 500;

/** The rest is for headers, repairs and key frames. */
const PART_FOR_PICTURES = 0.88;
/**
 * It goes before the cameras, and mostly stands still. One that always moves leaves them some, unless somebody else's line
 * carries more: then its publisher sends all of it.
 */
const PART_FOR_SCREEN = 0.8;

const LEAST_SILENCE_INTERVAL_MS = 400;
/** With many people, even to hear of each that he says nothing would fill a narrow line. */
const SILENCES_PER_SECOND = 10;
/** Clients take somebody of whom nothing comes for 4 s for lost. */
const LONGEST_SILENCE_INTERVAL_MS = 3000;

/** When a line gets narrow, pictures go on if it carries at least so much of them. */
const LEAST_PART = 0.5;
/** Kilobits a second. */
const LEAST_RATE = 10;

/**
 * Several times a second. What each line has left is told to the publishers before pictures get their sizes, since those
 * follow from what publishers send by then.
 */
export function shareLines(
  sharings: readonly LineSharing[],
  sources: Iterable<Source>,
  now: number,
): void {
  for (const sharing of sharings) sharing.share(now);
  for (const source of sources) if (source.isPicture) source.tellLimit(now);
  for (const sharing of sharings) sharing.chooseSizes(now);
}

/** Who gets how much of the line to one browser, while that carries less than everything: sound, then screens, then cameras. */
export class LineSharing {
  readonly waitingPictures: WaitingPictures;
  /** In milliseconds: as often the browser hears of a voice for which the line has no room. */
  silenceInterval = LEAST_SILENCE_INTERVAL_MS;
  /** When the line last had no room for a conversation. */
  leftOutAt = -Infinity;

  private readonly soundRate = new Rate();
  private readonly chosenVoices = new ChosenVoices();
  /** Kilobits a second that the line has left after sound. */
  private pictureRate = Infinity;
  /** Whether the pictures have shares of a narrow line. */
  private isSharing = false;
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly line: Line,
    private readonly downlinks: ReadonlyMap<number, Downlink>,
    /** The line carries less than before. */
    private readonly handleNarrower: () => void,
  ) {
    this.waitingPictures = new WaitingPictures(line);
  }

  /** Whether pictures have to wait until they may leave. */
  get isNarrow(): boolean {
    return this.line.isLimited;
  }

  get isWatching(): boolean {
    return this.shownPictures.length > 0;
  }

  get hasRoomForRepeats(): boolean {
    return this.line.limit >= ENOUGH_FOR_REPEATS;
  }

  carries(voice: Voice): boolean {
    return !this.isNarrow || this.chosenVoices.has(voice, performance.now());
  }

  countSound(bytes: number): void {
    this.waitingPictures.countSound(bytes);
    this.soundRate.add(bytes + ENVELOPE_BYTES);
  }

  handleArrivalReport(packet: RtcpPacket, now: number): void {
    const { limit } = this.line;
    this.line.handleReport(packet, now);
    if (this.line.limit < limit) this.handleNarrower();
    if (this.isNarrow) this.timer ??= setInterval(() => this.useNarrowLine(), NARROW_TICK_MS);
    else if (this.timer) {
      this.stop();
      this.waitingPictures.release(now);
    }
  }

  /** Says which voices the line carries, and how much of each picture. */
  share(now: number): void {
    const soundRate = this.soundRate.read(now);
    if (!this.isNarrow && !this.isSharing) return;

    const hasJustNarrowed = !this.isSharing;
    this.isSharing = this.isNarrow;
    this.pictureRate = Math.max(0, this.line.limit - soundRate) * PART_FOR_PICTURES;
    this.chooseVoices(now);
    for (const screen of this.shownScreens) {
      screen.setShare(this.isNarrow ? this.pictureRate * PART_FOR_SCREEN : Infinity);
    }
    const pictures = this.shownCameras;
    const offers = pictures.map((picture) => picture.offer(now));
    const shares = this.isNarrow ? shareLine(this.findCameraRate(now), offers) : [];
    for (const [index, picture] of pictures.entries()) {
      const share = shares[index] ?? Infinity;
      picture.setShare(share);
      const { bigRate } = offers[index];
      // What has only begun has no rate yet, and its publisher has begun with all that it likes to send.
      const fits = bigRate > LEAST_RATE && bigRate * LEAST_PART <= share;
      if (hasJustNarrowed && !fits) picture.waitForLimit(now);
    }
  }

  /** Follows when the publishers have their new limits. */
  chooseSizes(now: number): void {
    const pictures = this.shownCameras;
    if (!this.isSharing && pictures.every(({ isWhole }) => isWhole)) return;

    const offers = pictures.map((picture) => picture.offer(now));
    const sizes = choosePictureSizes(this.findCameraRate(now), offers);
    for (const [index, picture] of pictures.entries()) picture.setSize(sizes[index], now);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private chooseVoices(now: number): void {
    const voices = [...this.downlinks.values()].flatMap(({ voice }) => voice ?? []);
    this.chosenVoices.choose(this.line.limit, voices, now);
    if (this.isNarrow && !this.chosenVoices.canTalk) this.leftOutAt = now;
    const interval = (voices.length * 1000) / SILENCES_PER_SECOND;
    this.silenceInterval = Math.min(
      LONGEST_SILENCE_INTERVAL_MS,
      Math.max(LEAST_SILENCE_INTERVAL_MS, interval),
    );
  }

  private useNarrowLine(): void {
    const now = performance.now();
    this.waitingPictures.release(now);
    this.line.tick(now);
  }

  /** What moving screens leave, once everybody is heard. */
  private findCameraRate(now: number): number {
    if (this.isNarrow && this.chosenVoices.isCrowded(now)) return 0;

    const taken = this.shownScreens.reduce((sum, screen) => sum + screen.offer(now).bigRate, 0);
    return Math.max(0, this.pictureRate - taken);
  }

  private get shownScreens(): Downlink[] {
    return this.shownPictures.filter(({ isScreen }) => isScreen);
  }

  private get shownCameras(): Downlink[] {
    return this.shownPictures.filter(({ isScreen }) => !isScreen);
  }

  private get shownPictures(): Downlink[] {
    return [...this.downlinks.values()].filter(({ isShowing }) => isShowing);
  }
}
