import type { CodecName } from "#media/protocol";

/** Sound and pictures as they come from a publisher, apart from all that is written anew for each receiver. */
export interface MediaPacket {
  /** Counts on when the 16 bits of the wire begin anew. */
  readonly sequence: number;
  readonly timestamp: number;
  readonly isMarked: boolean;
  readonly codec: CodecName;
  readonly payload: Buffer;
  /** As it travels: the loudness below the maximum, and a bit for speech. */
  readonly soundLevel: number | undefined;
  /** A receiver can begin here. */
  readonly isStart: boolean;
}

/** The head of a packet, with its extensions unread. */
export interface RtpHead {
  readonly payloadType: number;
  readonly isMarked: boolean;
  readonly sequence: number;
  readonly timestamp: number;
  readonly ssrc: number;
  readonly payload: Buffer;
  readonly extensions: Buffer;
}

const FIXED_HEADER_BYTES = 12;
const ONE_BYTE_EXTENSIONS = 0xbede;
const NO_BYTES: Buffer = Buffer.alloc(0);

/** Gives undefined for what is shorter than it says. */
export function readRtp(bytes: Buffer): RtpHead | undefined {
  if (bytes.length < FIXED_HEADER_BYTES) return undefined;

  let start = FIXED_HEADER_BYTES + (bytes[0] & 0x0f) * 4;
  let extensions = NO_BYTES;
  const hasExtensions = (bytes[0] & 0x10) !== 0;
  if (hasExtensions) {
    if (bytes.length < start + 4) return undefined;
    const length = bytes.readUInt16BE(start + 2) * 4;
    if (bytes.readUInt16BE(start) === ONE_BYTE_EXTENSIONS) {
      extensions = bytes.subarray(start + 4, start + 4 + length);
    }
    start += 4 + length;
  }
  const hasPadding = (bytes[0] & 0x20) !== 0;
  const end = bytes.length - (hasPadding ? bytes[bytes.length - 1] : 0);
  if (end < start) return undefined;

  return {
    payloadType: bytes[1] & 0x7f,
    isMarked: (bytes[1] & 0x80) !== 0,
    sequence: bytes.readUInt16BE(2),
    timestamp: bytes.readUInt32BE(4),
    ssrc: bytes.readUInt32BE(8),
    payload: bytes.subarray(start, end),
    extensions,
  };
}

/** Finds where the content of one extension begins, or gives -1. */
export function findExtension(extensions: Buffer, id: number, length: number): number {
  let position = 0;
  while (id !== 0 && position < extensions.length) {
    const head = extensions[position];
    if (head === 0) {
      position += 1;
      continue;
    }
    const contentLength = (head & 0x0f) + 1;
    if (head >> 4 === id) {
      const isWhole = contentLength >= length && position + 1 + length <= extensions.length;
      return isWhole ? position + 1 : -1;
    }
    position += 1 + contentLength;
  }
  return -1;
}

export interface HeaderFields {
  readonly payloadType: number;
  readonly isMarked: boolean;
  /** The payload holds nothing. */
  readonly isPadding: boolean;
  readonly sequence: number;
  readonly timestamp: number;
  readonly ssrc: number;
}

/** What receivers are told beside. An extension without a number is left out. */
export interface HeaderExtensions {
  readonly soundLevelExtension: number;
  readonly soundLevel: number | undefined;
  readonly feedbackExtension: number;
  /** Counts all packets of the connection. */
  readonly transportSequence: number;
}

export function writeHeader(
  fields: HeaderFields,
  { soundLevelExtension, soundLevel, feedbackExtension, transportSequence }: HeaderExtensions,
): Buffer {
  const hasLevel = soundLevelExtension !== 0 && soundLevel !== undefined;
  const extensionBytes = (hasLevel ? 2 : 0) + (feedbackExtension === 0 ? 0 : 3);
  const words = Math.ceil(extensionBytes / 4);
  const header = Buffer.allocUnsafe(FIXED_HEADER_BYTES + (words === 0 ? 0 : 4 + words * 4));
  header[0] = 0x80 | (words === 0 ? 0 : 0x10) | (fields.isPadding ? 0x20 : 0);
  header[1] = fields.payloadType | (fields.isMarked ? 0x80 : 0);
  header.writeUInt16BE(fields.sequence & 0xffff, 2);
  header.writeUInt32BE(fields.timestamp >>> 0, 4);
  header.writeUInt32BE(fields.ssrc, 8);
  if (words === 0) return header;

  header.writeUInt16BE(ONE_BYTE_EXTENSIONS, 12);
  header.writeUInt16BE(words, 14);
  let position = 16;
  if (feedbackExtension !== 0) {
    header[position] = (feedbackExtension << 4) | 1;
    header.writeUInt16BE(transportSequence, position + 1);
    position += 3;
  }
  if (hasLevel) {
    header[position] = soundLevelExtension << 4;
    header[position + 1] = soundLevel;
    position += 2;
  }
  header.fill(0, position);
  return header;
}

/** Finds the number nearest to a known one whose last 16 bits came over the wire. */
export function unwrapSequence(sequence: number, near: number): number {
  const difference = ((sequence - near) << 16) >> 16;
  return near + difference;
}
