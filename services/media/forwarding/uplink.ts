/*
 * Takes in the RTP packets of one SSRC, turns their wrapping numbers into ones that go on growing,
 * and passes on to the source what is neither a duplicate nor too much sound. A gap in the numbers
 * is asked for at once and remembered in a map; askForMissing repeats what that still holds, and
 * late packets take themselves out of it. Reports and counts are both differences of the same
 * totals, each reckoned from a mark of its own.
 */
import type { CodecName } from "#media/protocol";
import { Allowance } from "./allowance.ts";
import type { Connection } from "./connection.ts";
import { startsKeyFrame } from "./key-frames.ts";
import type { PacketCount } from "./messages.ts";
import { PacketHistory } from "./packet-history.ts";
import {
  middleOfTime,
  writeLostPicture,
  writeMissing,
  type ReportBlock,
  type SenderReport,
} from "./rtcp.ts";
import { unwrapSequence, type RtpHead } from "./rtp-packet.ts";
import type { Carrier, Source } from "./source.ts";

/**
 * Ticks of the RTP clock in a second: 20 ms of sound are 960 of them.
 */
const SOUND_RATE = 48_000;
const PICTURE_RATE = 90_000;

/** Browsers send 50 pieces a second, or 100. Each goes to everybody in the room, also while pictures have to wait. */
const SOUND_PIECES = [150, 300] as const;

/** With more, it is no loss but a jump, or so much that only a key frame helps. */
const MAX_MISSING = 300;

/** Beyond the time that an answer takes. */
const ANSWER_GRACE_MS = 20;
/**
 * The question asked when the gap is noticed is the first, so at most nine more follow.
 */
const MAX_QUESTIONS = 10;

interface MissingPacket {
  askedAt: number;
  questions: number;
}

/** One SSRC that a publisher sends: puts its packets in order, asks for lost ones and reports how it arrives. */
export class Uplink implements Carrier {
  readonly isHere = true;
  readonly history = new PacketHistory();
  private highest = 0;
  private first = 0;
  private receivedCount = 0;
  private jitter = 0;
  private lastTransit: number | undefined;
  private lastReport: { readonly middle: number; readonly arrivedAt: number } | undefined;
  private readonly missing = new Map<number, MissingPacket>();
  private readonly soundPieces = new Allowance(...SOUND_PIECES);

  /**
   * Kept apart from the next field, since reports and counts are taken at different times and
   * neither may shorten the other.
   */
  private reported: PacketCount = { expected: 0, received: 0 };
  private counted: PacketCount = { expected: 0, received: 0 };

  constructor(
    private readonly connection: Connection,
    readonly ssrc: number,
    readonly rtxSsrc: number,
    readonly source: Source,
  ) {}

  handlePacket(head: RtpHead, codec: CodecName, soundLevel: number | undefined, now: number): void {
    // This comes before any counting, so a refused piece appears as lost once a later one gets
    // through.
    if (!this.source.isPicture && !this.soundPieces.take()) return;
    if (this.receivedCount === 0) {
      // One round ahead, so that earlier packets have numbers, too.
      this.first = head.sequence + 0x10000;
      // One below the first, so that the first packet is the next in order and makes no gap.
      this.highest = this.first - 1;
    }
    const sequence = unwrapSequence(head.sequence, this.highest);
    // A packet may come twice, for instance late and as a repair. Counted again, it would hide a
    // loss.
    if (!this.history.isNew(sequence)) return;

    this.receivedCount += 1;
    const isNew = sequence > this.highest;
    if (isNew) {
      // Must run before the highest number moves, since the gap is what lies between the two.
      this.noticeGap(sequence, now);
      this.highest = sequence;
      // Only for packets that advance the numbers: a repair's detour would look like jitter.
      this.measureJitter(head.timestamp, now);
    } else {
      this.missing.delete(sequence);
    }

    const { timestamp, isMarked, payload } = head;
    const isStart = !this.source.isPicture || startsKeyFrame(codec, payload);
    const packet = { sequence, timestamp, isMarked, codec, payload, soundLevel, isStart };
    this.history.add(packet);
    this.source.handlePacket(packet);
  }

  /** Something else carries the source now. */
  end(): void {
    this.connection.removeUplink(this);
  }

  handleSenderReport(report: SenderReport, now: number): void {
    this.lastReport = { middle: middleOfTime(report), arrivedAt: now };
    this.source.handleSenderReport(report.ntpSeconds, report.ntpFraction, report.timestamp);
  }

  askForKeyFrame(): void {
    this.connection.sendRtcp(writeLostPicture(this.ssrc));
  }

  /** Asks again for what is still missing. */
  askForMissing(now: number): void {
    const answerTime = this.connection.roundTrip + ANSWER_GRACE_MS;
    const sequences: number[] = [];
    for (const [sequence, packet] of this.missing) {
      // With a round trip of 80 ms nothing is asked for again within 100 ms, as the answer may
      // still be on its way.
      if (now - packet.askedAt < answerTime) continue;
      if (packet.questions === MAX_QUESTIONS) {
        this.missing.delete(sequence);
        continue;
      }
      packet.askedAt = now;
      packet.questions += 1;
      sequences.push(sequence);
    }
    if (sequences.length > 0) this.connection.sendRtcp(writeMissing(this.ssrc, sequences));
  }

  /** Gives undefined before the first packet. */
  report(now: number): ReportBlock | undefined {
    if (this.receivedCount === 0) return undefined;

    const total = this.total;
    const expected = total.expected - this.reported.expected;
    // Repairs of earlier losses can make this negative, which is then reported as 0. With 100
    // expected and 95 received, 5 · 256 / 100 gives 12.
    const lost = expected - (total.received - this.reported.received);
    this.reported = total;
    // The highest number goes out without the round added at the start. The delay is in parts of
    // 1/65536 of a second, so 1000 ms become 65536.
    return {
      ssrc: this.ssrc,
      lostOf256: expected > 0 && lost > 0 ? Math.min(255, Math.floor((lost * 256) / expected)) : 0,
      lost: Math.max(0, Math.min(0x7fffff, total.expected - total.received)),
      highestSequence: this.highest - 0x10000,
      jitter: Math.floor(this.jitter),
      lastReport: this.lastReport?.middle ?? 0,
      delay: this.lastReport ? Math.round((now - this.lastReport.arrivedAt) * 65.536) : 0,
    };
  }

  /** Since this was asked last. */
  takeCount(): PacketCount {
    const total = this.total;
    const { expected, received } = this.counted;
    this.counted = total;
    return { expected: total.expected - expected, received: total.received - received };
  }

  private get total(): PacketCount {
    const expected = this.receivedCount === 0 ? 0 : this.highest - this.first + 1;
    return { expected, received: this.receivedCount };
  }

  private noticeGap(sequence: number, now: number): void {
    if (!this.rtxSsrc || sequence === this.highest + 1) return;
    // With 120 already missing, a step from 1000 to 1200 makes 320, which is too many. Older gaps
    // are then forgotten as well.
    if (this.missing.size + sequence - this.highest > MAX_MISSING) {
      this.missing.clear();
      this.source.askForKeyFrame();
      return;
    }

    const sequences: number[] = [];
    for (let lost = this.highest + 1; lost < sequence; lost += 1) {
      this.missing.set(lost, { askedAt: now, questions: 1 });
      sequences.push(lost);
    }
    this.connection.sendRtcp(writeMissing(this.ssrc, sequences));
  }

  private measureJitter(timestamp: number, now: number): void {
    const rate = this.source.isPicture ? PICTURE_RATE : SOUND_RATE;
    // The two clocks have no common beginning, so this value means nothing alone. In the
    // difference of two the offset cancels out.
    const transit = (now * rate) / 1000 - timestamp;
    const difference = Math.abs(transit - (this.lastTransit ?? transit));
    // Kept even when the difference is thrown away, so that the next packet is compared with the
    // new round.
    this.lastTransit = transit;
    // The clock of 32 bits has begun anew.
    if (difference < 2 ** 31) this.jitter += (difference - this.jitter) / 16;
  }
}
