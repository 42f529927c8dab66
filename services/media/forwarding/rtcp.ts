/** The control packets beside the media: reports, and requests to send again. */

export const RtcpType = {
  SENDER_REPORT: 200,
  RECEIVER_REPORT: 201,
  MEDIA_FEEDBACK: 205,
  PICTURE_FEEDBACK: 206,
} as const;

/** `format` of a media feedback. */
export const MediaFeedback = { MISSING: 1, ARRIVAL_TIMES: 15 } as const;

/** `format` of a picture feedback. */
export const PictureFeedback = { LOST_PICTURE: 1, FULL_PICTURE: 4 } as const;

/** Receivers only want a number here that nothing else has. */
const SERVICE_SSRC = 1;

const REPORT_BLOCK_BYTES = 24;

/** More than is kept of any source. */
const MAX_MISSING = 1000;

export interface RtcpPacket {
  readonly type: number;
  readonly format: number;
  /** All that follows the first four bytes. */
  readonly body: Buffer;
}

export interface SenderReport {
  readonly ssrc: number;
  readonly ntpSeconds: number;
  readonly ntpFraction: number;
  readonly timestamp: number;
}

export interface ReportBlock {
  readonly ssrc: number;
  /** Lost of the last 256. */
  readonly lostOf256: number;
  readonly lost: number;
  readonly highestSequence: number;
  readonly jitter: number;
  /** The middle of the last sender report's time, 0 before the first. */
  readonly lastReport: number;
  /** Since then, in 1/65536 of a second. */
  readonly delay: number;
}

/** What doesn't have the length that it names ends the list. */
export function readRtcp(bytes: Buffer): RtcpPacket[] {
  const packets: RtcpPacket[] = [];
  for (let start = 0; start + 8 <= bytes.length;) {
    const end = start + 4 + bytes.readUInt16BE(start + 2) * 4;
    if (end > bytes.length || end < start + 8) break;
    packets.push({
      type: bytes[start + 1],
      format: bytes[start] & 0x1f,
      body: bytes.subarray(start + 4, end),
    });
    start = end;
  }
  return packets;
}

export function readSenderReport({ body }: RtcpPacket): SenderReport | undefined {
  if (body.length < 24) return undefined;
  return {
    ssrc: body.readUInt32BE(0),
    ntpSeconds: body.readUInt32BE(4),
    ntpFraction: body.readUInt32BE(8),
    timestamp: body.readUInt32BE(12),
  };
}

/** Both kinds of reports end with blocks on what their sender receives. */
export function readReportBlocks({ type, format, body }: RtcpPacket): ReportBlock[] {
  const blocks: ReportBlock[] = [];
  let start = type === RtcpType.SENDER_REPORT ? 24 : 4;
  while (blocks.length < format && start + REPORT_BLOCK_BYTES <= body.length) {
    blocks.push({
      ssrc: body.readUInt32BE(start),
      lostOf256: body[start + 4],
      lost: body.readIntBE(start + 5, 3),
      highestSequence: body.readUInt32BE(start + 8),
      jitter: body.readUInt32BE(start + 12),
      lastReport: body.readUInt32BE(start + 16),
      delay: body.readUInt32BE(start + 20),
    });
    start += REPORT_BLOCK_BYTES;
  }
  return blocks;
}

/** The sequence numbers that a receiver misses, with the SSRC that they belong to. */
export function readMissing({ body }: RtcpPacket): { ssrc: number; sequences: number[] } {
  const sequences: number[] = [];
  for (let start = 8; start + 4 <= body.length && sequences.length < MAX_MISSING; start += 4) {
    const first = body.readUInt16BE(start);
    sequences.push(first);
    const others = body.readUInt16BE(start + 2);
    for (let bit = 0; bit < 16; bit += 1) {
      if (others & (1 << bit)) sequences.push((first + bit + 1) & 0xffff);
    }
  }
  return { ssrc: readMediaSsrc(body), sequences };
}

/** The SSRCs whose receiver needs a whole picture. */
export function readWantedPictures({ format, body }: RtcpPacket): number[] {
  if (format === PictureFeedback.LOST_PICTURE) return [readMediaSsrc(body)];
  if (format !== PictureFeedback.FULL_PICTURE) return [];

  const ssrcs: number[] = [];
  for (let start = 8; start + 8 <= body.length; start += 8) ssrcs.push(body.readUInt32BE(start));
  return ssrcs;
}

function readMediaSsrc(body: Buffer): number {
  return body.length >= 8 ? body.readUInt32BE(4) : 0;
}

/** `sequences` come in their order. */
export function writeMissing(ssrc: number, sequences: readonly number[]): Buffer {
  const entries: { first: number; others: number }[] = [];
  for (const sequence of sequences) {
    const last = entries.at(-1);
    const distance = last ? (sequence - last.first) & 0xffff : Infinity;
    if (last && distance >= 1 && distance <= 16) last.others |= 1 << (distance - 1);
    else entries.push({ first: sequence & 0xffff, others: 0 });
  }

  const packet = writeFeedback(
    RtcpType.MEDIA_FEEDBACK,
    MediaFeedback.MISSING,
    ssrc,
    entries.length * 4,
  );
  entries.forEach(({ first, others }, index) => {
    packet.writeUInt16BE(first, 12 + index * 4);
    packet.writeUInt16BE(others, 14 + index * 4);
  });
  return packet;
}

export function writeLostPicture(ssrc: number): Buffer {
  return writeFeedback(RtcpType.PICTURE_FEEDBACK, PictureFeedback.LOST_PICTURE, ssrc, 0);
}

/** A feedback packet with room for its content, whose length is a multiple of four. */
export function writeFeedback(
  type: number,
  format: number,
  ssrc: number,
  contentBytes: number,
): Buffer {
  const packet = writePacket(type, format, 8 + contentBytes);
  packet.writeUInt32BE(ssrc, 8);
  return packet;
}

export function writeReceiverReport(blocks: readonly ReportBlock[]): Buffer {
  const packet = writePacket(
    RtcpType.RECEIVER_REPORT,
    blocks.length,
    4 + blocks.length * REPORT_BLOCK_BYTES,
  );
  blocks.forEach((block, index) => {
    const start = 8 + index * REPORT_BLOCK_BYTES;
    packet.writeUInt32BE(block.ssrc, start);
    packet[start + 4] = block.lostOf256;
    packet.writeIntBE(block.lost, start + 5, 3);
    packet.writeUInt32BE(block.highestSequence >>> 0, start + 8);
    packet.writeUInt32BE(block.jitter >>> 0, start + 12);
    packet.writeUInt32BE(block.lastReport, start + 16);
    packet.writeUInt32BE(block.delay >>> 0, start + 20);
  });
  return packet;
}

export function writeSenderReport(report: SenderReport, packets: number, bytes: number): Buffer {
  const packet = writePacket(RtcpType.SENDER_REPORT, 0, 24);
  packet.writeUInt32BE(report.ssrc, 4);
  packet.writeUInt32BE(report.ntpSeconds, 8);
  packet.writeUInt32BE(report.ntpFraction, 12);
  packet.writeUInt32BE(report.timestamp >>> 0, 16);
  packet.writeUInt32BE(packets >>> 0, 20);
  packet.writeUInt32BE(bytes >>> 0, 24);
  return packet;
}

/** By this, reports name the sender report that they answer. */
export function middleOfTime({ ntpSeconds, ntpFraction }: SenderReport): number {
  return (((ntpSeconds & 0xffff) << 16) | (ntpFraction >>> 16)) >>> 0;
}

function writePacket(type: number, format: number, bodyBytes: number): Buffer {
  const packet = Buffer.alloc(4 + bodyBytes);
  packet[0] = 0x80 | format;
  packet[1] = type;
  packet.writeUInt16BE(bodyBytes / 4, 2);
  packet.writeUInt32BE(SERVICE_SSRC, 4);
  return packet;
}
