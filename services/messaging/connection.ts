import { once } from "node:events";
import type { Socket } from "node:net";
import { ErrorCode, type AnswerStatus } from "#messaging/protocol";
import { WebSocket } from "ws";
import {
  packetFrame,
  hasRightChecksum,
  readFrame,
  type OutgoingFrame,
  type RequestFrame,
} from "./frame.ts";
import type { Connection, Instance } from "./log-ins.ts";

/** A client that reads so slowly that more than this waits for it is cut off; it fetches the rest when it is back. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;

/** Close codes of the WebSocket protocol. */
const CLOSE_UNSUPPORTED_DATA = 1003;
const CLOSE_BAD_DATA = 1007;

/** Whatever makes sense of requests. */
export interface RequestHandler {
  handleRequest(connection: ClientConnection, request: ClientRequest): void;
  handleClosed(connection: ClientConnection): void;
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
  /** Who the client has shown itself to be on this socket. Pushes wait for a log-in here. */
  instance: Instance | undefined;
  sessionKey: string | undefined;

  /** By a clock that nobody sets. */
  private lastFrameAt = performance.now();
  private isGathering = false;

  constructor(
    readonly clientId: string,
    readonly platform: number,
    private readonly isBinary: boolean,
    private readonly webSocket: WebSocket,
    private readonly socket: Socket,
    private readonly handler: RequestHandler,
  ) {
    webSocket.on("message", (bytes: Buffer, isBinaryFrame) =>
      this.handleFrame(bytes, isBinaryFrame),
    );
    webSocket.on("close", () => handler.handleClosed(this));
    // A frame that breaks the protocol or a limit closes the socket; there is nobody left to tell.
    webSocket.on("error", () => webSocket.terminate());
  }

  isSilentSince(time: number): boolean {
    return this.lastFrameAt < time;
  }

  get isOpen(): boolean {
    return this.webSocket.readyState === WebSocket.OPEN;
  }

  answer({ command, sequence }: ClientRequest, body: AnswerStatus): void {
    this.send(packetFrame(command, sequence, body));
  }

  send(frame: OutgoingFrame): void {
    if (!this.isOpen) return;
    if (this.webSocket.bufferedAmount > MAX_WAITING_BYTES) {
      this.webSocket.terminate();
      return;
    }

    this.gatherFrames();
    this.webSocket.send(this.isBinary ? frame.asBinary() : frame.asText());
  }

  close(): void {
    this.webSocket.terminate();
  }

  /** Resolves when the handler knows, too. */
  async closed(): Promise<void> {
    if (this.webSocket.readyState !== WebSocket.CLOSED) await once(this.webSocket, "close");
  }

  /** What is sent in one go to one client leaves with one write. */
  private gatherFrames(): void {
    if (this.isGathering) return;

    this.isGathering = true;
    this.socket.cork();
    process.nextTick(() => {
      this.isGathering = false;
      this.socket.uncork();
    });
  }

  private handleFrame(bytes: Buffer, isBinaryFrame: boolean): void {
    this.lastFrameAt = performance.now();
    if (isBinaryFrame !== this.isBinary) {
      this.webSocket.close(CLOSE_UNSUPPORTED_DATA, "This address takes the other kind of frames");
      return;
    }

    const frame = readFrame(bytes);
    const request = frame && readRequest(frame, bytes.length);
    if (!request) {
      this.webSocket.close(CLOSE_BAD_DATA, "A frame is one JSON record of head and body");
      return;
    }
    if (!hasRightChecksum(frame, bytes)) {
      this.answer(request, { ErrorCode: ErrorCode.WRONG_CHECKSUM });
      return;
    }
    try {
      this.handler.handleRequest(this, request);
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
