import { ENVELOPE_BYTES } from "./line.ts";
import type { MediaPacket } from "./rtp-packet.ts";

/** Decibels below the loudest that a packet can tell: as much is heard in a quiet room at most. */
const QUIET_ROOM = 60;
/** What is louder, such as music, is meant to be heard. */
const LOUDEST_NOISE = 40;
/** By so many decibels speech is louder than what else is heard around it. */
const LEAST_ABOVE_NOISE = 10;
/** Decibels from one packet to the next. Speech has gaps long before it would count as noise. */
const NOISE_GROWTH = 0.04;
const LEVEL_BITS = 0x7f;

/** How much of what counts as somebody's loudness comes from each packet: it follows within half a second. */
const PART_OF_LOUDNESS = 0.04;
/** Decibels a second: who sends nothing any more isn't heard. */
const LOUDNESS_FADING = 10;
/** Decibels by which another quiet one has to be louder to take the place of one. */
const LEAST_LOUDER = 6;

/** Until a word has faded away. */
const FADING_MS = 250;
/** Whoever is silent for so long has said what he had to say. */
const PAUSE_MS = 700;
/** Shorter words, such as "yes" and "really?", interrupt nobody. */
const BEGINNING_MS = 1000;
/** Then the next choice has found a place for those who go on. */
const LONGEST_BEGINNING_MS = 1300;

/** Cameras come back when nobody has been left out for so long. */
const CROWDED_MS = 3000;

const PACKETS_PER_SECOND = 50;
const USUAL_BYTES = 100;

/** Whether somebody speaks, as the packets of the sound tell it. */
export class Voice {
  /** In decibels as the packets tell them: the quietest that was heard lately. */
  private noise = QUIET_ROOM;
  private bytes = USUAL_BYTES;
  /** In decibels as the packets tell them. */
  private loudness = LEVEL_BITS;
  private begunAt = 0;
  private loudAt = 0;
  private heardAt = 0;

  handlePacket(
    { soundLevel, payload }: Pick<MediaPacket, "soundLevel" | "payload">,
    now: number,
  ): void {
    const level = (soundLevel ?? 0) & LEVEL_BITS;
    this.loudness += (level - this.loudness) * PART_OF_LOUDNESS;
    this.heardAt = now;
    // Who never tells how loud he is may speak at any time.
    if (soundLevel !== undefined && !this.isSpeech(level)) return;

    if (now - this.loudAt > PAUSE_MS) this.begunAt = now;
    this.loudAt = now;
    this.bytes += (payload.length - this.bytes) / 16;
  }

  /** What it takes in a second while it speaks. */
  get kilobits(): number {
    return ((this.bytes + ENVELOPE_BYTES) * PACKETS_PER_SECOND * 8) / 1000;
  }

  isLoud(now: number): boolean {
    return now - this.loudAt < FADING_MS;
  }

  isBeginning(now: number): boolean {
    return this.isLoud(now) && this.loudAt - this.begunAt < LONGEST_BEGINNING_MS;
  }

  /**
   * The higher one goes first: of those who speak whoever began last, then the loudest of the others. Some microphones are
   * so quiet that nothing tells speech from noise.
   */
  rank(now: number): number {
    if (now - this.loudAt > PAUSE_MS) {
      return -this.loudness - ((now - this.heardAt) * LOUDNESS_FADING) / 1000;
    }
    return this.loudAt - this.begunAt < BEGINNING_MS ? 0 : this.begunAt;
  }

  private isSpeech(level: number): boolean {
    const lasting = Math.max(level, this.noise - NOISE_GROWTH, LOUDEST_NOISE);
    this.noise = Math.min(QUIET_ROOM, lasting);
    return level <= this.noise - LEAST_ABOVE_NOISE;
  }
}

/**
 * Which voices go over a line that is too narrow for all of them. Whoever begins to speak goes beside the chosen ones for
 * a moment, so that nobody's first word is lost and a short one interrupts nobody.
 */
export class ChosenVoices {
  private voices: readonly Voice[] = [];
  private chosen: ReadonlySet<Voice> = new Set();
  /** Those who go beside them. */
  private readonly beginners = new Set<Voice>();
  /** When somebody last spoke for whom there was no place. */
  private leftOutAt = -Infinity;

  /** Several times a second. The line's rate is in kilobits a second. */
  choose(lineRate: number, voices: readonly Voice[], now: number): void {
    const isHeard = (voice: Voice) => this.chosen.has(voice) || this.beginners.has(voice);
    const rank = (voice: Voice) => voice.rank(now) + (isHeard(voice) ? LEAST_LOUDER : 0);
    let left = lineRate;
    const fitting = voices
      .toSorted((one, other) => rank(other) - rank(one))
      .filter(({ kilobits }, index) => (left -= kilobits) >= 0 || index === 0);
    this.voices = voices;
    this.chosen = new Set(fitting);
    for (const voice of this.beginners) {
      if (this.chosen.has(voice) || !voice.isBeginning(now)) this.beginners.delete(voice);
    }
    if (voices.some((voice) => voice.isLoud(now) && !isHeard(voice))) this.leftOutAt = now;
  }

  /** Whether more people speak, sing or laugh at once than the line carries. */
  isCrowded(now: number): boolean {
    return now - this.leftOutAt < CROWDED_MS;
  }

  /** Whether two get through who speak at once, if there are two. */
  get canTalk(): boolean {
    return this.chosen.size >= Math.min(2, this.voices.length);
  }

  has(voice: Voice, now: number): boolean {
    if (!this.chosen.has(voice)) return voice.isBeginning(now) && this.admits(voice, now);

    const isForAll = this.chosen.size === this.voices.length;
    // In his pauses a chosen one makes room.
    return isForAll || voice.isLoud(now) || !this.voices.some((other) => other.isBeginning(now));
  }

  /** For a moment the line bears twice as many. When a whole crowd laughs, nobody would be heard. */
  private admits(voice: Voice, now: number): boolean {
    if (this.beginners.has(voice)) return true;

    const speaking = [...this.chosen, ...this.beginners].filter((other) => other.isLoud(now));
    if (speaking.length >= 2 * Math.max(1, this.chosen.size)) return false;
    this.beginners.add(voice);
    return true;
  }
}
