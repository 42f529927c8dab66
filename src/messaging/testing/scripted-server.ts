import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { deflateSync } from "node:zlib";
import { type WebSocket, WebSocketServer } from "ws";

import { QUIET_ACCOUNT } from "./quiet-account.ts";

type Body = Record<string, unknown>;

export interface ReceivedRequest {
  readonly command: string;
  readonly head: Body;
  readonly body: Body;
  /** The frame as it travelled, for checks of the checksum and of repeated requests. */
  readonly text: string;
  /** Counts the connections from 0, so that a test sees which requests came after a reconnection. */
  readonly connection: number;
}

/** The answer's body, joined to a success code; a function may answer late. Undefined: never answer. */
export type Answer =
  | Body
  | undefined
  | ((request: ReceivedRequest) => AnswerBody | Promise<AnswerBody>);
type AnswerBody = Body | undefined;

const COMPRESS_ABOVE_BYTES = 1024;

/**
 * A messaging service that does what a test tells it. Without instructions it lets everybody log in to an
 * account that has no conversations, groups and friends, and answers every other command with success.
 *
 *     const server = await ScriptedServer.start();
 *     server.answer("openim.sendmsg", { MsgTime: 1700000000 });
 *     server.pushItem({ C2cMsgArray: [message] });
 *     server.dropConnections();
 */
export class ScriptedServer {
  static async start(): Promise<ScriptedServer> {
    const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1" });
    await once(sockets, "listening");
    return new ScriptedServer(sockets);
  }

  readonly requests: ReceivedRequest[] = [];
  /** How many connections were ever opened. */
  connectionCount = 0;

  private readonly answers = new Map<string, Answer>(Object.entries(QUIET_ACCOUNT));
  private readonly loggedIn = new Set<WebSocket>();
  private readonly waiting = new Set<() => void>();
  private readonly binary = new WeakSet<WebSocket>();
  private isRefusing = false;
  private pushSequence = 0;

  private constructor(private readonly sockets: WebSocketServer) {
    sockets.on("connection", (socket, request) => this.handleConnection(socket, request));
    sockets.shouldHandle = () => !this.isRefusing;
  }

  /** The base address; the client adds "/binfo" or "/info". */
  get address(): string {
    return `ws://ws.localhost:${(this.sockets.address() as AddressInfo).port}`;
  }

  /** Sets what a command gets from now on. `{ ErrorCode: 70001 }` refuses it, undefined leaves it waiting. */
  answer(command: string, answer: Answer): void {
    this.answers.set(command, answer);
  }

  requestsOf(command: string): ReceivedRequest[] {
    return this.requests.filter((request) => request.command === command);
  }

  /** Waits until a command has come `count` times since the start, and gives the last of these requests. */
  async received(command: string, count = 1): Promise<ReceivedRequest> {
    while (this.requestsOf(command).length < count) {
      await new Promise<void>((resolve) => this.waiting.add(resolve));
    }
    return this.requestsOf(command)[count - 1];
  }

  /** Sends news in the usual envelope, as everybody gets it who has logged in on the present connection. */
  pushItem(item: Body, needAck = 0): void {
    this.push("im_open_push.msg_push", {
      NeedAck: needAck,
      SessionData: `session-${this.pushSequence}`,
      Flag: 0,
      EventArray: [item],
    });
  }

  push(command: string, body: Body): void {
    this.pushText(JSON.stringify({ head: { servcmd: command, seq: ++this.pushSequence }, body }));
  }

  /** Sends any text, for frames that no service should send. */
  pushText(text: string): void {
    for (const socket of this.loggedIn) this.send(socket, text);
  }

  /** Ends every connection as a service does that says why. */
  closeConnections(code: number): void {
    for (const socket of this.sockets.clients) socket.close(code);
  }

  /** Cuts every connection without a farewell, as a lost network does. */
  dropConnections(): void {
    for (const socket of this.sockets.clients) socket.terminate();
  }

  /** While refusing, no new connection opens, not even for a moment. */
  refuseConnections(isRefusing: boolean): void {
    this.isRefusing = isRefusing;
    if (isRefusing) this.dropConnections();
  }

  async close(): Promise<void> {
    this.dropConnections();
    await new Promise((resolve) => this.sockets.close(resolve));
  }

  private handleConnection(socket: WebSocket, request: IncomingMessage): void {
    const connection = this.connectionCount++;
    const isBinary = request.url?.startsWith("/binfo") ?? false;
    if (isBinary) this.binary.add(socket);

    socket.on("close", () => this.loggedIn.delete(socket));
    socket.on("message", (data, isBinaryFrame) => {
      if (isBinaryFrame !== isBinary)
        return socket.close(1003, "The address asks for the other kind of frames");
      void this.handleFrame(socket, connection, String(data as Buffer));
    });
  }

  private async handleFrame(socket: WebSocket, connection: number, text: string): Promise<void> {
    const { head, body } = JSON.parse(text) as { head: Body; body: Body };
    const command = String(head.servcmd);
    const request = { command, head, body, text, connection };
    this.requests.push(request);
    this.waiting.forEach((resolve) => resolve());
    this.waiting.clear();

    const answer = this.answers.has(command) ? this.answers.get(command) : {};
    const result = typeof answer === "function" ? await answer(request) : answer;
    if (!result) return;

    const answerBody = { ErrorCode: 0, ErrorInfo: "", ActionStatus: "OK", ...result };
    this.send(
      socket,
      JSON.stringify({ head: { servcmd: command, seq: head.seq }, body: answerBody }),
    );
    if (answerBody.ErrorCode !== 0) return;
    if (command === "im_open_status.wslogin") this.loggedIn.add(socket);
    if (command === "im_open_status.wslogout") this.loggedIn.delete(socket);
  }

  private send(socket: WebSocket, text: string): void {
    if (!this.binary.has(socket)) return socket.send(text);

    const bytes = Buffer.from(text);
    const isCompressed = bytes.length > COMPRESS_ABOVE_BYTES;
    socket.send(isCompressed ? Buffer.concat([Buffer.from("COMP"), deflateSync(bytes)]) : bytes);
  }
}
