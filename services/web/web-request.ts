import type { IncomingMessage } from "node:http";
import { isIP } from "node:net";
import type { Readable } from "node:stream";
import { parseRecord, type JsonRecord } from "#common";

/** One HTTP request, as far as the routes care. */
export interface WebRequest {
  readonly method: string;
  /** Without the query, still encoded. */
  readonly path: string;
  /** What follows the "?". */
  readonly query: string;
  readonly headers: IncomingMessage["headers"];
  /** The IP address that asks. */
  readonly address: string;
  /** And through no proxy, which could bring requests from anywhere. */
  readonly isFromThisMachine: boolean;
  /** Whether nobody waits for an answer any more: the client has left, or the service is stopping. */
  readonly isCutOff: boolean;
  /** For what is too long to be held in memory. */
  readonly body: Readable;
  /** Reads the body, or refuses one that is longer than the limit. */
  readBody(maxBytes: number): Promise<Buffer>;
  /** Reads a body that is one JSON record, and says so: without asking first, other websites can only send other types. */
  readRecord(maxBytes: number): Promise<JsonRecord | undefined>;
}

export interface WebReply {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body: string | Uint8Array | FilePart;
}

/** Some bytes of a file. They are read while they are sent, however slow a line is. */
export interface FilePart {
  readonly file: string;
  readonly start: number;
  readonly length: number;
}

export class BodyTooLarge extends Error {}

const JSON_TYPE = /^application\/json\s*(;|$)/i;

const FORWARDED_FOR = "x-forwarded-for";

const LOOPBACK_ADDRESSES = new Set(["127.0.0.1", "::1", "::ffff:127.0.0.1"]);

export function toWebRequest(message: IncomingMessage): WebRequest {
  // Kept, since a message that was given up no longer knows it.
  const { socket } = message;
  const [path, query = ""] = (message.url ?? "/").split("?", 2);
  return {
    method: message.method ?? "GET",
    path,
    query,
    body: message,
    headers: message.headers,
    address: readAddress(message),
    isFromThisMachine:
      isLoopback(socket.remoteAddress) && message.headers[FORWARDED_FOR] === undefined,
    get isCutOff() {
      return socket.destroyed;
    },
    readBody: (maxBytes) => readBody(message, maxBytes),
    readRecord: async (maxBytes) => {
      const body = await readBody(message, maxBytes);
      return JSON_TYPE.test(message.headers["content-type"] ?? "")
        ? parseRecord(body.toString())
        : undefined;
    },
  };
}

/**
 * The IP address that asks. A proxy on this machine names it behind all that it was told itself; from elsewhere anybody
 * could claim to be one.
 */
export function readAddress({ socket, headers }: IncomingMessage): string {
  const { remoteAddress = "" } = socket;
  const named = String(headers[FORWARDED_FOR] ?? "")
    .split(",")
    .at(-1)!
    .trim();
  return isLoopback(remoteAddress) && isIP(named) ? named : remoteAddress;
}

function isLoopback(address = ""): boolean {
  return LOOPBACK_ADDRESSES.has(address);
}

async function readBody(message: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of message as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > maxBytes) throw new BodyTooLarge(`The body is longer than ${maxBytes} bytes`);
    parts.push(part);
  }
  return Buffer.concat(parts);
}
