/*
 * Plays both the schedule service and the signalling service to a client under test, over HTTP and
 * WebSocket on one local port. start() opens the port and points the schedule domains at it. From
 * then on each incoming frame is recorded and answered from a table keyed by command, which
 * begin() resets and answer() changes. Tests read the recorded requests and close codes, and call
 * stop() when done.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { WebSocket, WebSocketServer } from "ws";

import { SCHEDULE_DOMAIN } from "../../base/settings.ts";
import {
  ANSWER_OF_COMMAND,
  SignalCommandCode,
  type IncomingSignalFrame,
  type OutgoingSignalFrame,
  type ScheduleConfig,
  type SignalCommand,
} from "../../protocol/index.ts";

type Answer = Partial<IncomingSignalFrame> | undefined;

const QUIET_ROOM: Record<string, Answer> = {
  join: {
    tinyId: "100000000000001",
    data: { publishers: [], relayOuterIp: "", relayInnerIp: "", relayPort: 0, bakRelayIps: [] },
  },
  get_user_list: { data: { userList: [] } },
};

/** A media service without media that answers as a test wants: with a record, or not at all. */
export class ScriptedMediaService {
  static async start(): Promise<ScriptedMediaService> {
    const service = new ScriptedMediaService();
    // Port 0 lets the system pick a free one, so host can be read only after the "listening"
    // event.
    service.web.listen(0, "127.0.0.1");
    await once(service.web, "listening");
    for (const slot of Object.keys(SCHEDULE_DOMAIN) as (keyof typeof SCHEDULE_DOMAIN)[]) {
      // Changes the settings object that the whole process shares, so the service started last is
      // the one in use.
      SCHEDULE_DOMAIN[slot] = service.host;
    }
    return service;
  }

  readonly requests: OutgoingSignalFrame<Record<string, unknown>>[] = [];
  readonly closeCodes: number[] = [];
  config: ScheduleConfig = { singlePC: false };
  greets = true;
  private answers = { ...QUIET_ROOM };
  private readonly web = createServer((request, response) => {
    // The request body is thrown away unread: whatever the path or method, the same schedule comes
    // back.
    request.resume();
    const data = { domains: [this.host], iceServers: [], config: this.config };
    response.end(JSON.stringify({ code: 0, msg: "", data }));
  });
  private readonly sockets = new WebSocketServer({ server: this.web });

  private constructor() {
    this.sockets.on("connection", (socket) => this.handleSocket(socket));
  }

  get host(): string {
    return `localhost:${(this.web.address() as AddressInfo).port}`;
  }

  get commands(): string[] {
    return this.requests.map(({ cmd }) => cmd);
  }

  /** From now on; what was sent before is forgotten. */
  begin(answers: Record<string, Answer> = {}): void {
    this.requests.length = 0;
    this.closeCodes.length = 0;
    this.greets = true;
    // A fresh object, so that later calls of answer() leave QUIET_ROOM as it is. A given record
    // replaces the default whole: { join: { code: 5 } } also drops the default tinyId and data.
    this.answers = { ...QUIET_ROOM, ...answers };
  }

  answer(command: SignalCommand, answer: Answer): void {
    // Holds from the next request on. Giving undefined makes the command silent.
    this.answers[command] = answer;
  }

  push(cmd: number, data: unknown): void {
    for (const socket of this.sockets.clients) send(socket, { cmd, code: 0, data });
  }

  /** As a network that is suddenly gone. */
  dropConnections(): void {
    // No closing handshake takes place, so both ends see close code 1006.
    for (const socket of this.sockets.clients) socket.terminate();
  }

  stop(): void {
    // Open sockets would keep the HTTP server from finishing its close.
    this.dropConnections();
    this.web.close();
  }

  private handleSocket(socket: WebSocket): void {
    const greeting = { clientIp: "10.0.0.1", signalInnerIp: "10.0.0.2" };
    if (this.greets) {
      send(socket, { cmd: SignalCommandCode.CHANNEL_SETUP_RESULT, code: 0, data: greeting });
    }
    socket.on("close", (code: number) => this.closeCodes.push(code));
    socket.on("message", (bytes: Buffer) => {
      const request = JSON.parse(bytes.toString()) as (typeof this.requests)[number];
      this.requests.push(request);
      const command = request.cmd as SignalCommand;
      const cmd = ANSWER_OF_COMMAND[command];
      // A command that is listed with undefined stays unanswered, while one that isn't listed at
      // all gets an empty success. Either way the request has been recorded by now.
      const isSilent = command in this.answers && !this.answers[command];
      if (!cmd || isSilent) return;
      // The record comes last and wins: { code: 5 } gives a frame with code 5 that still carries
      // the seq of the request.
      send(socket, { cmd, code: 0, data: {}, seq: request.seq, ...this.answers[command] });
    });
  }
}

function send(socket: WebSocket, frame: IncomingSignalFrame): void {
  socket.send(JSON.stringify(frame));
}
