import { randomBytes } from "node:crypto";
import type { CodecName } from "#media/protocol";
import { ArrivalTimes } from "./arrival-times.ts";
import {
  allowConnection,
  type AccountAllowances,
  type ClientAllowances,
} from "./client-allowances.ts";
import type { Downlink } from "./downlink.ts";
import { LineRating } from "./line-rating.ts";
import { LineSharing } from "./line-sharing.ts";
import { Line } from "./line.ts";
import type { ClientEnd, CodecNumbers, ConnectionFigures, PacketCount } from "./messages.ts";
import {
  MediaFeedback,
  readMissing,
  readReportBlocks,
  readRtcp,
  readSenderReport,
  readWantedPictures,
  RtcpType,
  writeReceiverReport,
  type ReportBlock,
  type RtcpPacket,
} from "./rtcp.ts";
import { findExtension, readRtp, writeHeader, type HeaderFields } from "./rtp-packet.ts";
import { SoundRepeats } from "./sound-repeats.ts";
import { SecureTransport, type ConnectionCheck } from "./secure-transport.ts";
import type { Way } from "./udp-sockets.ts";
import type { Uplink } from "./uplink.ts";

/** A browser checks its connection every few seconds. */
const MAX_SILENCE_MS = 30_000;

const USUAL_ROUND_TRIP_MS = 80;

/** A browser has a few addresses of its own; whoever knows its password could name any number of others. */
const MAX_WAYS = 16;

/** What is larger would be split on its way, and browsers send nothing of the kind. It could name thousands of packets. */
const MAX_MEDIA_BYTES = 1500;

/** The report has five bits for their number. */
const MAX_REPORT_BLOCKS = 31;

/** One browser's connection: lets its datagrams in and out, and knows what travels under which SSRC. */
export class Connection {
  readonly ufrag = randomBytes(8).toString("hex");
  readonly password = randomBytes(16).toString("hex");
  /** The addresses from which valid checks came. */
  readonly ways = new Set<string>();
  readonly sharing: LineSharing;

  private readonly transport: SecureTransport;
  private readonly incoming = new Map<number, CodecNumbers>();
  private readonly outgoing: ReadonlyMap<CodecName, CodecNumbers>;
  private readonly uplinks = new Map<number, Uplink>();
  private readonly uplinksByRtx = new Map<number, Uplink>();
  private readonly downlinks = new Map<number, Downlink>();
  private readonly arrivalTimes = new ArrivalTimes();
  private readonly allowances: ClientAllowances;
  private readonly soundRepeats = new SoundRepeats();
  private readonly rating = new LineRating();

  private way: Way | undefined;
  private hasBegun = false;
  private lastCheckAt = performance.now();
  private lastSsrc = 0;
  private measuredRoundTrip: number | undefined;
  private readonly line = new Line((bytes) => this.sendPadding(bytes));

  constructor(
    readonly client: ClientEnd,
    /** All connections of an account share them. */
    private readonly accountAllowances: AccountAllowances,
    private readonly handleLost: () => void,
    /** The line carries less than before. */
    handleNarrower: () => void,
  ) {
    this.allowances = allowConnection(accountAllowances);
    this.sharing = new LineSharing(this.line, this.downlinks, handleNarrower);
    this.transport = new SecureTransport(client.fingerprint, (datagram) =>
      this.way?.send(datagram),
    );
    for (const codec of client.incoming) {
      this.incoming.set(codec.payload, codec);
      if (codec.rtx) this.incoming.set(codec.rtx, codec);
    }
    this.outgoing = new Map(client.outgoing.map((codec) => [codec.name, codec]));
  }

  get isConnected(): boolean {
    return this.transport.isConnected;
  }

  /** Milliseconds. Who receives nothing tells none. */
  get roundTrip(): number {
    return this.measuredRoundTrip ?? USUAL_ROUND_TRIP_MS;
  }

  outgoingCodec(name: CodecName | undefined): CodecNumbers | undefined {
    return name && this.outgoing.get(name);
  }

  /** Answers whether the browser knows the password; only then anything else is taken from there. */
  handleCheck(check: ConnectionCheck, way: Way): boolean {
    const answer = this.allowances.packets.take() && check.answer(this.password, way);
    if (!answer) return false;

    way.send(answer);
    this.lastCheckAt = performance.now();
    if (check.isChosen || !this.way) this.way = way;
    // Before it has chosen a way, a browser may not listen yet.
    if (check.isChosen && !this.hasBegun) {
      this.hasBegun = true;
      this.transport.start().then(
        () => this.handleConnected(),
        () => this.handleLost(),
      );
    }
    return true;
  }

  /** Gives the oldest address when there are too many. */
  rememberWay(name: string): string | undefined {
    this.ways.add(name);
    if (this.ways.size <= MAX_WAYS) return undefined;

    const [oldest] = this.ways;
    this.ways.delete(oldest);
    return oldest;
  }

  handleHandshake(datagram: Buffer): void {
    // The browser says again what is refused here.
    if (this.isConnected || !this.accountAllowances.handshakes.take(datagram.length)) return;
    this.transport.handleHandshake(datagram);
  }

  handleRtp(datagram: Buffer, now: number): void {
    if (!this.accepts(datagram)) return;
    const head = readRtp(this.transport.decryptRtp(datagram));
    if (!head) return;

    const { soundFeedbackExtension, pictureFeedbackExtension, soundLevelExtension } = this.client;
    const { ssrc, extensions, payload, payloadType } = head;
    const feedbackExtension = soundFeedbackExtension || pictureFeedbackExtension;
    const transportSequence = findExtension(extensions, feedbackExtension, 2);
    if (transportSequence >= 0) {
      this.arrivalTimes.add(extensions.readUInt16BE(transportSequence), now);
      this.lastSsrc = ssrc;
    }

    const codec = this.incoming.get(payloadType);
    if (!codec) return;
    if (payloadType === codec.rtx) {
      // Browsers also try out the line with repairs that hold nothing.
      if (payload.length <= 2) return;
      const repaired = { ...head, sequence: payload.readUInt16BE(0), payload: payload.subarray(2) };
      this.uplinksByRtx.get(ssrc)?.handlePacket(repaired, codec.name, undefined, now);
      return;
    }
    const level = findExtension(extensions, soundLevelExtension, 1);
    const soundLevel = level >= 0 ? extensions[level] : undefined;
    this.uplinks.get(ssrc)?.handlePacket(head, codec.name, soundLevel, now);
  }

  handleRtcp(datagram: Buffer, now: number): void {
    if (!this.accepts(datagram)) return;
    for (const packet of readRtcp(this.transport.decryptRtcp(datagram))) {
      // One datagram has room for a hundred.
      if (!this.allowances.packets.take()) return;
      this.handleControl(packet, now);
    }
  }

  /** Answers whether the receiver may get one more packet again. */
  takeRepair(): boolean {
    return this.allowances.repairs.take();
  }

  sendRtp(fields: HeaderFields, payload: Buffer, isPicture: boolean, soundLevel?: number): void {
    if (!this.isConnected || !this.way) return;

    const { soundFeedbackExtension, pictureFeedbackExtension, soundLevelExtension } = this.client;
    const feedbackExtension = isPicture ? pictureFeedbackExtension : soundFeedbackExtension;
    const now = performance.now();
    const transportSequence = feedbackExtension === 0 ? 0 : this.line.number(payload.length, now);
    if (!isPicture) this.sharing.countSound(payload.length);
    const extensions = { soundLevelExtension, soundLevel, feedbackExtension, transportSequence };
    const datagram = this.transport.encryptRtp(writeHeader(fields, extensions), payload);
    if (!isPicture) this.repeatSound(fields.ssrc, datagram, now);
    this.way.send(datagram);
  }

  sendRtcp(packets: Buffer): void {
    if (this.isConnected) this.way?.send(this.transport.encryptRtcp(packets));
  }

  findUplink(ssrc: number): Uplink | undefined {
    return this.uplinks.get(ssrc);
  }

  addUplink(uplink: Uplink): void {
    // Before, since the uplink that it takes the place of may have had the same numbers.
    uplink.source.attach(uplink);
    this.uplinks.set(uplink.ssrc, uplink);
    if (uplink.rtxSsrc) this.uplinksByRtx.set(uplink.rtxSsrc, uplink);
  }

  removeUplink(uplink: Uplink): void {
    this.uplinks.delete(uplink.ssrc);
    this.uplinksByRtx.delete(uplink.rtxSsrc);
    uplink.source.detach(uplink);
  }

  findDownlink(ssrc: number): Downlink | undefined {
    return this.downlinks.get(ssrc);
  }

  addDownlink(downlink: Downlink): void {
    this.downlinks.set(downlink.ssrc, downlink);
  }

  removeDownlink(ssrc: number): void {
    this.downlinks.get(ssrc)?.show(undefined);
    this.downlinks.delete(ssrc);
    this.soundRepeats.forget(ssrc);
  }

  isSilentSince(now: number): boolean {
    return now - this.lastCheckAt > MAX_SILENCE_MS;
  }

  /** Tells the browser every few milliseconds how its packets arrive. */
  sendFeedback(now: number): void {
    const times = this.arrivalTimes.report(this.lastSsrc);
    if (times) this.sendRtcp(times);
    for (const uplink of this.uplinks.values()) uplink.askForMissing(now);
  }

  sendReports(now: number): void {
    const blocks: ReportBlock[] = [];
    for (const uplink of this.uplinks.values()) {
      const block = uplink.report(now);
      if (block) blocks.push(block);
    }
    if (blocks.length > 0) this.sendRtcp(writeReceiverReport(blocks.slice(0, MAX_REPORT_BLOCKS)));
  }

  takeFigures(id: number): ConnectionFigures {
    const sound: PacketCount[] = [];
    const pictures: PacketCount[] = [];
    for (const uplink of this.uplinks.values()) {
      (uplink.source.isPicture ? pictures : sound).push(uplink.takeCount());
    }
    const { expected, received } = sumUp(sound);
    const use = {
      limit: this.line.limit,
      isWatching: this.sharing.isWatching,
      leftOutAt: this.sharing.leftOutAt,
      lostVoice: (expected - received) / Math.max(1, expected),
      lostPackets: this.line.takeLoss(),
    };
    return {
      connection: id,
      isConnected: this.isConnected,
      sound: { expected, received },
      pictures: sumUp(pictures),
      isPoor: this.rating.isPoor(use, performance.now()),
      roundTrip: this.measuredRoundTrip,
    };
  }

  close(): void {
    this.sharing.stop();
    for (const uplink of this.uplinks.values()) uplink.source.detach(uplink);
    for (const downlink of this.downlinks.values()) downlink.show(undefined);
    this.uplinks.clear();
    this.downlinks.clear();
    this.way = undefined;
  }

  /** Looked at before anything is decrypted, which costs more than all else. */
  private accepts(datagram: Buffer): boolean {
    const isLarge = datagram.length > MAX_MEDIA_BYTES;
    return this.isConnected && !isLarge && this.allowances.packets.take();
  }

  /** The piece before the one that leaves now. */
  private repeatSound(ssrc: number, datagram: Buffer, now: number): void {
    const earlier = this.soundRepeats.take(ssrc, datagram, now);
    if (!earlier || !this.sharing.hasRoomForRepeats) return;
    // With many people, silence that is sent twice would take the line from whoever speaks.
    if (!this.downlinks.get(ssrc)?.voice?.isLoud(now)) return;

    this.sharing.countSound(earlier.length);
    this.way?.send(earlier);
  }

  private handleConnected(): void {
    for (const downlink of this.downlinks.values()) downlink.askForKeyFrame();
  }

  /** Any picture's repairs can carry it, be the picture shown or not. */
  private sendPadding(bytes: number): void {
    const payloadType = this.client.outgoing.find(({ rtx }) => rtx !== 0)?.rtx;
    const carrier = [...this.downlinks.values()].find(({ hasRepairs }) => hasRepairs);
    if (payloadType !== undefined) carrier?.sendPadding(bytes, payloadType);
  }

  private handleControl(packet: RtcpPacket, now: number): void {
    const { type, format } = packet;
    if (type === RtcpType.SENDER_REPORT) {
      const report = readSenderReport(packet);
      if (report) this.uplinks.get(report.ssrc)?.handleSenderReport(report, now);
    }
    if (type === RtcpType.SENDER_REPORT || type === RtcpType.RECEIVER_REPORT) {
      for (const block of readReportBlocks(packet)) {
        const downlink = this.downlinks.get(block.ssrc);
        if (!downlink) continue;
        // What a full line has lost would be lost again.
        if (!downlink.isPicture && this.line.isLossy) {
          this.soundRepeats.handleReport(block.lostOf256, now);
        }
        const roundTrip = downlink.measureRoundTrip(block, now);
        this.measuredRoundTrip = roundTrip ?? this.measuredRoundTrip;
      }
    } else if (type === RtcpType.MEDIA_FEEDBACK && format === MediaFeedback.MISSING) {
      const { ssrc, sequences } = readMissing(packet);
      this.downlinks.get(ssrc)?.repair(sequences);
    } else if (type === RtcpType.MEDIA_FEEDBACK && format === MediaFeedback.ARRIVAL_TIMES) {
      if (this.allowances.reports.take()) this.sharing.handleArrivalReport(packet, now);
    } else if (type === RtcpType.PICTURE_FEEDBACK) {
      for (const ssrc of readWantedPictures(packet)) this.downlinks.get(ssrc)?.askForKeyFrame();
    }
  }
}

function sumUp(counts: readonly PacketCount[]): PacketCount {
  return {
    expected: counts.reduce((sum, { expected }) => sum + expected, 0),
    received: counts.reduce((sum, { received }) => sum + received, 0),
  };
}
