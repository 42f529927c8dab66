import type { CodecName } from "#media/protocol";
import type { Connection } from "./connection.ts";
import { middleOfTime, writeSenderReport, type ReportBlock } from "./rtcp.ts";
import { unwrapSequence, type MediaPacket } from "./rtp-packet.ts";
import type { OfferedPicture, PictureSize } from "./line-shares.ts";
import type { Showing } from "./messages.ts";
import type { Source } from "./source.ts";
import type { Voice } from "./voices.ts";
import type { PictureStream, WaitingPacket } from "./waiting-pictures.ts";

const SOUND_TICKS_PER_MS = 48;
const PICTURE_TICKS_PER_MS = 90;

/** What is sent late of the beginning of a word. Each lasts 20 ms. */
const ONSET_PIECES = 3;
/** Of the byte that each piece of sound begins with: that it is a single one. */
const SINGLE_PIECE_MASK = 0xfc;

/** Its length stands in its last byte. */
const MAX_PADDING_BYTES = 255;

/** Until a publisher's encoder keeps to a new limit. */
const NEW_LIMIT_MS = 250;
/**
 * Lines and rates go up and down: a picture gets another size when that has been better for so long. One that waits for
 * its turn takes nothing from the others, so there is no hurry to leave it out.
 */
const CHANGE_AFTER_MS: Readonly<Record<PictureSize, number>> = {
  none: 2000,
  small: 200,
  big: 2000,
};

/** Receivers answer the last report or the one before. */
const MAX_REMEMBERED_REPORTS = 5;

/**
 * One SSRC that a receiver gets. Its source may change: the numbers and times go on without a jump, and a picture goes on
 * with its next key frame.
 */
export class Downlink implements PictureStream {
  readonly ssrc: number;
  readonly isPicture: boolean;
  readonly isScreen: boolean;
  private readonly rtxSsrc: number;

  /** What it was given to show. A narrow line may carry the small picture alone, or none. */
  private sources: Partial<Record<PictureSize, Source>> = {};
  private size: PictureSize = "big";
  private betterSize: { readonly size: PictureSize; readonly since: number } | undefined;
  private source: Source | undefined;
  private isWaiting = true;
  /** A key frame that comes sooner isn't worth asking for. */
  private keyFrameFrom = -Infinity;
  private codec: CodecName | undefined;
  /** Nothing has left yet since the stream last waited. */
  private isBeginning = false;

  /** From the source's numbers and times to those of the receiver. */
  private sequenceShift = 0;
  private timestampShift = 0;
  /** What the source sent before is nothing of this receiver's. */
  private firstSequence = 0;
  private newestSequence = 0;

  private lastSequence: number | undefined;
  private lastTimestamp = 0;
  /** When the packet with this time came here. It may have waited since. */
  private lastCameAt = 0;
  /** The line has no room for the voice. */
  private isHushed = false;
  private repairSequence = 0;

  private packetCount = 0;
  private byteCount = 0;
  /** When each report left, by the middle of its time. */
  private readonly reportTimes = new Map<number, number>();

  constructor(
    private readonly connection: Connection,
    { ssrc, rtxSsrc, isPicture, isScreen }: Showing,
  ) {
    this.ssrc = ssrc;
    this.rtxSsrc = rtxSsrc;
    this.isPicture = isPicture;
    this.isScreen = isScreen;
  }

  /** `small` shows the same as `big`. */
  show(big: Source | undefined, small?: Source): void {
    if (big === this.sources.big && small === this.sources.small) return;

    for (const source of Object.values(this.sources)) source.removeShare(this);
    this.sources = { ...(big && { big }), ...(big && small && { small }) };
    big?.setShare(this, Infinity);
    if (!small && this.size === "small") this.size = "big";
    this.receive(this.sources[this.size]);
  }

  /** Sound isn't shown. */
  get isShowing(): boolean {
    return this.isPicture && this.sources.big !== undefined;
  }

  get isWhole(): boolean {
    return this.size === "big";
  }

  /** Pictures have none. */
  get voice(): Voice | undefined {
    return this.isPicture ? undefined : this.source?.voice;
  }

  /** What it could show at the moment. */
  offer(now: number): OfferedPicture {
    const { big, small } = this.sources;
    return { size: this.size, bigRate: big?.rateAt(now) ?? 0, smallRate: small?.rateAt(now) };
  }

  /** What the line has left for this picture, in kilobits a second; Infinity when it carries everything. */
  setShare(kilobits: number): void {
    const { big, small } = this.sources;
    big?.setShare(this, kilobits);
    if (kilobits === Infinity) small?.removeShare(this);
    else small?.setShare(this, kilobits);
  }

  setSize(size: PictureSize, now: number): void {
    if (size === this.size) {
      this.betterSize = undefined;
      return;
    }
    if (this.betterSize?.size !== size) this.betterSize = { size, since: now };
    if (now - this.betterSize.since < CHANGE_AFTER_MS[size]) return;

    this.betterSize = undefined;
    this.size = size;
    this.receive(this.sources[size]);
  }

  /** The source goes on with other numbers. */
  restart(): void {
    this.isWaiting = true;
    this.connection.sharing.waitingPictures.forget(this, performance.now());
  }

  /** Nothing of what is on its way fits. A key frame fits once the publisher knows what the line carries. */
  waitForLimit(now: number): void {
    this.restart();
    this.keyFrameFrom = now + NEW_LIMIT_MS;
  }

  /** The line was too narrow for what waited. */
  skip(): void {
    this.isWaiting = true;
    if (!this.hasToWaitForScreen()) this.source?.askForKeyFrame();
  }

  handlePacket(packet: MediaPacket): void {
    if (!this.connection.isConnected) return;
    const { sequence, codec, isStart } = packet;
    const isOtherCodec = codec !== this.codec && sequence > this.newestSequence;
    if (isOtherCodec && !this.isWaiting) this.restart();
    if (this.isWaiting) {
      if (this.hasToWaitForScreen()) return;
      if (!isStart) {
        if (performance.now() >= this.keyFrameFrom) this.source?.askForKeyFrame();
        return;
      }
      this.isWaiting = false;
      this.isBeginning = true;
      this.codec = codec;
      this.firstSequence = this.newestSequence = sequence;
    }
    if (sequence < this.firstSequence) return;

    this.newestSequence = Math.max(this.newestSequence, sequence);
    if (!this.isPicture) this.speak(packet);
    else if (this.connection.sharing.isNarrow) this.delayPart(packet);
    else this.pass(packet);
  }

  /** Sends lost packets of a picture once more, in a stream of their own. */
  repair(wireSequences: readonly number[]): void {
    const rtx = this.connection.outgoingCodec(this.codec)?.rtx;
    if (!rtx || !this.rtxSsrc || this.lastSequence === undefined) return;
    // What was lost before belongs to pictures that are over, and the numbers may mean others by now.
    if (this.isWaiting || this.isBeginning) return;

    for (const wireSequence of wireSequences) {
      const sequence = unwrapSequence(wireSequence, this.lastSequence) - this.sequenceShift;
      const packet = sequence < this.firstSequence ? undefined : this.source?.findPacket(sequence);
      if (!packet) continue;
      if (!this.connection.takeRepair()) return;
      const payload = Buffer.allocUnsafe(2 + packet.payload.length);
      payload.writeUInt16BE(wireSequence, 0);
      packet.payload.copy(payload, 2);
      const leave = () => this.send(rtx, this.rtxSsrc, this.repairSequence++, packet, payload);
      if (!this.connection.sharing.isNarrow) leave();
      else {
        this.delay({ bytes: payload.length, lostSequence: wireSequence, leave });
      }
    }
  }

  get hasRepairs(): boolean {
    return this.rtxSsrc !== 0;
  }

  /** Lets the receiver tell how much more the line carries. */
  sendPadding(bytes: number, payloadType: number): void {
    const length = Math.max(1, Math.min(MAX_PADDING_BYTES, Math.round(bytes)));
    const fields = {
      payloadType,
      isMarked: false,
      isPadding: true,
      sequence: this.repairSequence++,
      timestamp: this.lastTimestamp,
      ssrc: this.rtxSsrc,
    };
    this.connection.sendRtp(fields, Buffer.alloc(length, length), true);
  }

  /** Receivers ask when they have waited for long, but the next page of a screen may only need its time. */
  askForKeyFrame(): void {
    if (!this.connection.sharing.waitingPictures.hasLateScreen(performance.now())) {
      this.source?.askForKeyFrame();
    }
  }

  /** Lets the receiver bring sound and picture together. */
  sendReport(ntpSeconds: number, ntpFraction: number, sourceTimestamp: number): void {
    if (this.isWaiting || this.isBeginning || !this.connection.isConnected) return;

    const timestamp = sourceTimestamp + this.timestampShift;
    const report = { ssrc: this.ssrc, ntpSeconds, ntpFraction, timestamp };
    this.reportTimes.set(middleOfTime(report), performance.now());
    if (this.reportTimes.size > MAX_REMEMBERED_REPORTS) {
      const [oldest] = this.reportTimes.keys();
      this.reportTimes.delete(oldest);
    }
    this.connection.sendRtcp(writeSenderReport(report, this.packetCount, this.byteCount));
  }

  /** Gives the round trip in milliseconds, as far as the receiver's report tells it. */
  measureRoundTrip({ lastReport, delay }: ReportBlock, now: number): number | undefined {
    const sentAt = this.reportTimes.get(lastReport);
    return sentAt === undefined ? undefined : Math.max(0, now - sentAt - delay / 65.536);
  }

  /** A voice for which the line has no room is to the browser one that says nothing, and not one that gets lost. */
  private speak(packet: MediaPacket): void {
    if (this.connection.sharing.carries(this.voice!)) {
      if (this.isHushed) this.beginToSpeak(packet);
      this.pass(packet);
      return;
    }
    const isToldLately =
      performance.now() - this.lastCameAt < this.connection.sharing.silenceInterval;
    if (this.isHushed && isToldLately) return;
    this.isHushed = true;
    this.closeGap(packet);
    this.pass({ ...packet, payload: Buffer.of(packet.payload[0] & SINGLE_PIECE_MASK) });
  }

  /** Words begin softly: what came just before the first loud piece belongs to them. */
  private beginToSpeak(packet: MediaPacket): void {
    this.isHushed = false;
    const onset: MediaPacket[] = [];
    for (let count = ONSET_PIECES; count > 0; count -= 1) {
      const piece = this.source?.findPacket(packet.sequence - count);
      const isNew = piece && piece.timestamp + this.timestampShift > this.lastTimestamp;
      if (isNew) onset.push(piece);
    }
    this.closeGap(onset[0] ?? packet);
    for (const piece of onset) this.pass(piece);
  }

  /** Times go on as they are. */
  private closeGap({ sequence }: MediaPacket): void {
    this.firstSequence = sequence;
    if (this.lastSequence !== undefined) this.sequenceShift = this.lastSequence + 1 - sequence;
  }

  /** Until a screen is through, a camera's key frame would be in vain. */
  private hasToWaitForScreen(): boolean {
    const { waitingPictures } = this.connection.sharing;
    return this.isPicture && !this.isScreen && waitingPictures.hasLateScreen(performance.now());
  }

  /** Sends a part of a picture as soon as the narrow line has room for it. */
  private delay(packet: Omit<WaitingPacket, "stream">): void {
    this.connection.sharing.waitingPictures.add({ ...packet, stream: this }, performance.now());
  }

  private delayPart(packet: MediaPacket): void {
    const cameAt = performance.now();
    const leave = () => this.pass(packet, cameAt);
    this.delay({ bytes: packet.payload.length, isLast: packet.isMarked, leave });
  }

  /** Gives the packet its numbers at the last moment: whatever was dropped before leaves no gap. */
  private pass(packet: MediaPacket, cameAt = performance.now()): void {
    if (this.isBeginning) this.begin(packet, cameAt);
    const numbers = this.connection.outgoingCodec(this.codec);
    if (!numbers) return;
    const sequence = packet.sequence + this.sequenceShift;
    if (this.lastSequence === undefined || sequence > this.lastSequence) {
      this.lastSequence = sequence;
      this.lastTimestamp = packet.timestamp + this.timestampShift;
      this.lastCameAt = cameAt;
    }
    this.send(numbers.payload, this.ssrc, sequence, packet, packet.payload);
    this.packetCount += 1;
    this.byteCount += packet.payload.length;
  }

  private receive(source: Source | undefined): void {
    if (source === this.source) return;

    this.source?.removeDownlink(this);
    this.source = source;
    this.restart();
    source?.addDownlink(this);
    // A key frame that comes before the connection would be lost, and the next one has to wait.
    if (this.connection.isConnected) source?.askForKeyFrame();
  }

  /**
   * Times count from when packets came, however long they waited: else pictures that wait no more would seem to come too
   * early, and receivers hold them back.
   */
  private begin(packet: MediaPacket, cameAt: number): void {
    this.isBeginning = false;
    if (this.lastSequence === undefined) return;

    const ticksPerMs = this.isPicture ? PICTURE_TICKS_PER_MS : SOUND_TICKS_PER_MS;
    const passed = Math.max(1, Math.round((cameAt - this.lastCameAt) * ticksPerMs));
    this.sequenceShift = this.lastSequence + 1 - packet.sequence;
    this.timestampShift = this.lastTimestamp + passed - packet.timestamp;
  }

  private send(
    payloadType: number,
    ssrc: number,
    sequence: number,
    { isMarked, soundLevel, timestamp: sourceTimestamp }: MediaPacket,
    payload: Buffer,
  ): void {
    const timestamp = sourceTimestamp + this.timestampShift;
    const fields = { payloadType, isMarked, isPadding: false, sequence, timestamp, ssrc };
    this.connection.sendRtp(fields, payload, this.isPicture, soundLevel);
  }
}
