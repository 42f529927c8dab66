import { once } from "node:events";
import type { Socket } from "node:net";
import { ErrorCode, type AnswerStatus } from "#messaging/protocol";
import { WebSocket } from "ws";
import {
  hasRightChecksum,
  MessageFrame,
  packetFrame,
  readFrame,
  readFrameHead,
  type OutgoingFrame,
  type RequestFrame,
} from "./frame.ts";
import type { Connection, Instance } from "./log-ins.ts";
import type { SlowReaders } from "./slow-readers.ts";
import type { Turns } from "../requests/turns.ts";
import type { Places } from "../web/places.ts";
import { setImmediate, setTimeout, unattended } from "../unattended.ts";

/** While more than this waits for a client, nothing more is read from it. */
const MAX_UNREAD_BYTES = 256 * 1024;

/** A client for which even more news wait is cut off; it fetches the rest when it is back. */
const MAX_WAITING_BYTES = 4 * 1024 * 1024;

/** A log-in and what comes with it are smaller. */
const MAX_BYTES_BEFORE_LOG_IN = 16 * 1024;

/** Those who send larger frames than that without a log-in share their time, apart from those who want to log in. */
const LARGE_FRAMES_OF_STRANGERS = "\0";
/** Of the time that it takes to write as much: it has only been received. */
const UNREAD_SHARE = 1 / 64;

const MAX_GOODBYE_MS = 1000;

/** Close codes of the WebSocket protocol. */
export const CLOSE_POLICY_VIOLATED = 1008;
const CLOSE_UNSUPPORTED_DATA = 1003;
const CLOSE_BAD_DATA = 1007;

/** Whatever makes sense of requests. */
export interface RequestHandler {
  handleRequest(connection: ClientConnection, request: ClientRequest): void;
  /**
   * Somebody who hasn't logged in on this socket sends a large request, of which only the head is known. Answers whether
   * the client has shown who it is, and all of the request is to be read.
   */
  handleLargeRequest(connection: ClientConnection, request: ClientRequest): boolean;
  handleClosed(connection: ClientConnection): void;
}

interface Frame {
  readonly bytes: Buffer;
  readonly isBinary: boolean;
}

/** A request with a head that has the fields which every request needs. */
export interface ClientRequest {
  readonly command: string;
  readonly sequence: number;
  readonly head: RequestFrame["head"];
  readonly body: unknown;
  /** Bytes of the whole frame. */
  readonly size: number;
}

/** One socket of a client: reads its frames and writes answers and pushes. */
export class ClientConnection implements Connection {
  sessionKey: string | undefined;

  private knownInstance: Instance | undefined;
  /** By a clock that nobody sets. */
  private lastFrameAt = performance.now();
  /** What was said in this moment. */
  private leaving: OutgoingFrame[] = [];
  /** Those that still have to be served, in the order of arrival. */
  private readonly frames: Frame[] = [];
  private isWaitingForTurn = false;
  private forgetTurn = () => {};
  /** The client has not read what it got. */
  private isStalled = false;

  constructor(
    /** As it has named itself in the address that it opened. */
    readonly client: {
      readonly clientId: string;
      readonly platform: number;
      readonly isBinary: boolean;
    },
    private readonly webSocket: WebSocket,
    private readonly socket: Socket,
    private readonly services: {
      readonly handler: RequestHandler;
      readonly turns: Turns;
      readonly slowReaders: SlowReaders;
      readonly places: Places;
    },
  ) {
    const { handler, slowReaders } = services;
    webSocket.on(
      "message",
      unattended((bytes: Buffer, isBinaryFrame: boolean) =>
        this.handleFrame({ bytes, isBinary: isBinaryFrame }),
      ),
    );
    webSocket.on(
      "close",
      unattended(() => {
        slowReaders.delete(this);
        this.forgetTurn();
        handler.handleClosed(this);
      }),
    );
    socket.on(
      "drain",
      unattended(() => this.handleDrained()),
    );
    // A frame that breaks the protocol or a limit closes the socket; there is nobody left to tell.
    webSocket.on("error", () => webSocket.terminate());
  }

  /** Who the client has shown itself to be on this socket. Pushes wait for a log-in here. */
  get instance(): Instance | undefined {
    return this.knownInstance;
  }

  set instance(instance: Instance | undefined) {
    this.knownInstance = instance;
    const { places } = this.services;
    if (instance) places.handleKnown(this.socket);
    else places.handleLoggedOut(this.socket);
  }

  isSilentSince(time: number): boolean {
    return this.lastFrameAt < time;
  }

  get isOpen(): boolean {
    return this.webSocket.readyState === WebSocket.OPEN;
  }

  answer(
    { command, sequence }: Pick<ClientRequest, "command" | "sequence">,
    body: AnswerStatus,
  ): void {
    this.send(packetFrame(command, sequence, body));
  }

  /** What is said in one go to one client leaves with one write, and takes one confirmation. */
  send(frame: OutgoingFrame): void {
    if (!this.isOpen) return;

    this.leaving.push(frame);
    if (this.leaving.length === 1) process.nextTick(unattended(() => this.write()));
  }

  /** Writes a large frame out as part of the turn in which it was asked for, not when it leaves. */
  prepare(frame: OutgoingFrame): void {
    if (this.client.isBinary && frame.isLarge) frame.asBinary();
  }

  /** Goes on with what takes longer than one turn, when it is this user's turn again. */
  takeAnotherTurn(work: () => void): void {
    // The time of this turn is counted at its end.
    setImmediate(() => this.services.turns.take(this.who, 0, () => this.isOpen && work()));
  }

  close(): void {
    this.webSocket.terminate();
  }

  /** Lets the client read what it was told, and reads nothing more from it. */
  end(code: number, reason: string): void {
    this.write();
    this.webSocket.close(code, reason);
    this.webSocket.pause();
    setTimeout(() => this.webSocket.terminate(), MAX_GOODBYE_MS).unref();
  }

  /** Resolves when the handler knows, too. */
  async closed(): Promise<void> {
    if (this.webSocket.readyState !== WebSocket.CLOSED) await once(this.webSocket, "close");
  }

  private write(): void {
    const frames = this.leaving;
    if (frames.length === 0 || !this.isOpen) return;
    if (this.webSocket.bufferedAmount > MAX_WAITING_BYTES) {
      this.webSocket.terminate();
      return;
    }

    this.leaving = [];
    const lastMessage = frames.findLast((frame) => frame instanceof MessageFrame);
    this.socket.cork();
    for (const frame of frames) {
      const isConfirmedLater = frame instanceof MessageFrame && frame !== lastMessage;
      const sent = isConfirmedLater ? frame.withoutConfirmation : frame;
      if (this.client.isBinary) this.socket.write(sent.asBinary());
      else this.webSocket.send(sent.asText());
    }
    this.socket.uncork();
    if (this.webSocket.bufferedAmount > MAX_UNREAD_BYTES) this.stall();
  }

  private handleFrame(frame: Frame): void {
    this.lastFrameAt = performance.now();
    this.frames.push(frame);
    this.serveNext();
    if (this.frames.length > 0) this.webSocket.pause();
  }

  private stall(): void {
    this.isStalled = true;
    this.services.slowReaders.add(this);
    this.webSocket.pause();
  }

  private handleDrained(): void {
    if (!this.isStalled) return;

    this.isStalled = false;
    this.services.slowReaders.delete(this);
    this.lastFrameAt = performance.now();
    this.serveNext();
  }

  private serveNext(): void {
    if (!this.isOpen || this.isStalled || this.isWaitingForTurn) return;
    if (this.frames.length === 0) {
      if (this.webSocket.isPaused) this.webSocket.resume();
      return;
    }

    this.isWaitingForTurn = true;
    const { length } = this.frames[0].bytes;
    const isFromStranger = !this.instance && length > MAX_BYTES_BEFORE_LOG_IN;
    const who = isFromStranger ? LARGE_FRAMES_OF_STRANGERS : this.who;
    const cost = isFromStranger ? length * UNREAD_SHARE : length;
    this.forgetTurn = this.services.turns.take(who, cost, () => {
      const [frame] = this.frames;
      // Who has turned out to be no stranger gets a turn of his own for the rest.
      const isServed = !isFromStranger || !this.isOpen || !this.admit(frame);
      if (isServed) this.frames.shift();
      if (this.isOpen && !isFromStranger) this.serve(frame);
      this.isWaitingForTurn = false;
      // Not within this turn, whose time is counted at its end.
      if (this.webSocket.isPaused || !isServed) queueMicrotask(unattended(() => this.serveNext()));
    });
  }

  /** Strangers share their time. */
  private get who(): string {
    return this.instance?.userId ?? "";
  }

  /** Answers whether a large frame is to be read as a whole. */
  private admit({ bytes }: Frame): boolean {
    const frame = readFrameHead(bytes);
    const request = frame && readRequest(frame, bytes.length);
    if (request) return this.services.handler.handleLargeRequest(this, request);

    this.end(CLOSE_BAD_DATA, "A large frame begins with its head");
    return false;
  }

  private serve({ bytes, isBinary }: Frame): void {
    if (isBinary !== this.client.isBinary) {
      this.end(CLOSE_UNSUPPORTED_DATA, "This address takes the other kind of frames");
      return;
    }

    const frame = readFrame(bytes);
    const request = frame && readRequest(frame, bytes.length);
    if (!request) {
      this.end(CLOSE_BAD_DATA, "A frame is one JSON record of head and body");
      return;
    }
    if (!hasRightChecksum(frame, bytes)) {
      this.answer(request, { ErrorCode: ErrorCode.WRONG_CHECKSUM });
      return;
    }
    try {
      this.services.handler.handleRequest(this, request);
    } catch (error) {
      console.error("A request failed:", error);
      this.answer(request, { ErrorCode: ErrorCode.SERVICE_FAULT });
    }
  }
}

function readRequest({ head, body }: RequestFrame, size: number): ClientRequest | undefined {
  const { servcmd: command, seq: sequence } = head;
  if (typeof command !== "string" || typeof sequence !== "number") return undefined;
  return { command, sequence, head, body, size };
}
