import { crc32, deflateSync } from "node:zlib";
import { sumBy } from "es-toolkit";
import { isRecord } from "#common";
import {
  COMPRESSED_FRAME_MARK,
  PushCommand,
  type AnswerHead,
  type PushBody,
  type PushItem,
  type RequestHead,
} from "#messaging/protocol";

/** Smaller frames gain nothing from it. */
const COMPRESS_FROM_BYTES = 2048;

const BODY_START = Buffer.from(',"body":');
const CLOSING_BRACE = Buffer.from("}");
const BINARY_MESSAGE = 0x82;
const MAX_HEAD_BYTES = 8 * 1024;
const COMPRESSED_MARK = Buffer.from(COMPRESSED_FRAME_MARK);

export interface RequestFrame {
  /** It comes from outside: the fields may hold anything. */
  readonly head: { readonly [Field in keyof RequestHead]?: unknown };
  readonly body: unknown;
}

/** Reads what a client sent: one JSON record of head and body. Anything else gives undefined. */
export function readFrame(bytes: Buffer): RequestFrame | undefined {
  let packet: unknown;
  try {
    packet = JSON.parse(bytes.toString());
  } catch {
    return undefined;
  }
  if (!isRecord(packet) || !isRecord(packet.head)) return undefined;
  return { head: packet.head, body: packet.body };
}

/** Reads only the head, which stands first. The body is missing then. */
export function readFrameHead(bytes: Buffer): RequestFrame | undefined {
  const end = bytes.subarray(0, MAX_HEAD_BYTES).indexOf(BODY_START);
  return end === -1 ? undefined : readFrame(Buffer.concat([bytes.subarray(0, end), CLOSING_BRACE]));
}

/** Tells whether the body arrived as it was sent. The client counts over the text as it stands in the frame. */
export function hasRightChecksum(frame: RequestFrame, bytes: Buffer): boolean {
  const checksum = frame.head.cs;
  if (!checksum) return true;

  const start = bytes.indexOf(BODY_START) + BODY_START.length;
  return checksum === crc32(bytes.subarray(start, bytes.lastIndexOf(CLOSING_BRACE[0])));
}

/** One packet for any number of sockets, written out once for each kind of them. */
export class OutgoingFrame {
  private binary: Buffer | undefined;

  /** The end of the body may be written out already. */
  constructor(
    private readonly text: string,
    private readonly bodyEnd?: Buffer,
  ) {}

  /** Whether it takes time to write it out. */
  get isLarge(): boolean {
    return this.text.length >= COMPRESS_FROM_BYTES;
  }

  asText(): string {
    return this.bodyEnd ? `${this.text}${this.bodyEnd}}` : this.text;
  }

  /** With the head of a WebSocket message, so that it leaves in one piece. */
  asBinary(): Buffer {
    this.binary ??= this.writeBinary();
    return this.binary;
  }

  private writeBinary(): Buffer {
    if (this.bodyEnd) return binaryMessage(Buffer.from(this.text), this.bodyEnd, CLOSING_BRACE);

    const length = Buffer.byteLength(this.text);
    if (length >= COMPRESS_FROM_BYTES) {
      return binaryMessage(COMPRESSED_MARK, deflateSync(this.text, { level: 1 }));
    }
    const message = startMessage(length);
    message.write(this.text, message.length - length);
    return message;
  }
}

function binaryMessage(...parts: readonly Buffer[]): Buffer {
  const length = sumBy(parts, (part) => part.length);
  const message = startMessage(length);
  let end = message.length - length;
  for (const part of parts) {
    message.set(part, end);
    end += part.length;
  }
  return message;
}

/** The kind of message, its length in as few bytes as the protocol allows, and room for as much. */
function startMessage(length: number): Buffer {
  const headLength = length < 126 ? 2 : length < 2 ** 16 ? 4 : 10;
  const message = Buffer.allocUnsafe(headLength + length);
  message[0] = BINARY_MESSAGE;
  if (headLength === 2) {
    message[1] = length;
  } else if (headLength === 4) {
    message[1] = 126;
    message.writeUInt16BE(length, 2);
  } else {
    message[1] = 127;
    message.writeBigUInt64BE(BigInt(length), 2);
  }
  return message;
}

export function packetFrame(command: string, sequence: number, body: object): OutgoingFrame {
  return new OutgoingFrame(packetText(command, sequence, body));
}

function packetText(command: string, sequence: number, body: object): string {
  const head: AnswerHead = { servcmd: command, seq: sequence };
  return JSON.stringify({ head, body });
}

/** For answers that go to very many clients at once: most of the body is written out already, and nothing compressed. */
export function writtenFrame(
  command: string,
  sequence: number,
  bodyStart: string,
  bodyEnd: Buffer,
): OutgoingFrame {
  const head: AnswerHead = { servcmd: command, seq: sequence };
  return new OutgoingFrame(`{"head":${JSON.stringify(head)},"body":${bodyStart}`, bodyEnd);
}

/** News that the client needn't confirm. */
export function pushFrame(item: PushItem): OutgoingFrame {
  const body: PushBody = { NeedAck: 0, SessionData: "", Flag: 0, EventArray: [item] };
  return packetFrame(PushCommand.EVENTS, 0, body);
}

/** News that are kept as a text until the client confirms them. */
export function keptFrame(itemText: string, sessionData: string): OutgoingFrame {
  return new OutgoingFrame(
    `{"head":{"servcmd":"${PushCommand.EVENTS}","seq":0},"body":{"NeedAck":1,` +
      `"SessionData":"${sessionData}","Flag":0,"EventArray":[${itemText}]}}`,
  );
}

/**
 * News of a one-to-one message. Whoever confirms one has all before it, so of those that leave together only the last is
 * sent with the wish for a confirmation.
 */
export class MessageFrame extends OutgoingFrame {
  private unconfirmed: OutgoingFrame | undefined;

  constructor(item: PushItem, sessionData: string) {
    const body: PushBody = { NeedAck: 1, SessionData: sessionData, Flag: 0, EventArray: [item] };
    super(packetText(PushCommand.EVENTS, 0, body));
  }

  get withoutConfirmation(): OutgoingFrame {
    this.unconfirmed ??= new OutgoingFrame(this.asText().replace('"NeedAck":1', '"NeedAck":0'));
    return this.unconfirmed;
  }
}
