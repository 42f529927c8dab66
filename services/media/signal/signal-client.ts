import { parseRecord, type JsonRecord } from "#common";
import {
  AnswerCode,
  ANSWER_OF_COMMAND,
  CloseCode,
  PeerLeaveReason,
  SignalCommand,
  SignalCommandCode,
  type IncomingSignalFrame,
} from "#media/protocol";
import { WebSocket } from "ws";
import { Refusal } from "../../requests/refusal.ts";
import type { Turns } from "../../requests/turns.ts";
import type { MemberClient } from "../rooms/member.ts";
import type { Rooms, Seat } from "../rooms/rooms.ts";
import { setInterval, setTimeout, unattended } from "../../unattended.ts";

const PING_INTERVAL_MS = 2000;
const MAX_SILENCE_MS = 15_000;

/** Closed when it has brought nobody into a room by then. */
const MAX_WAIT_FOR_ENTRANCE_MS = 30_000;

const MAX_FRAMES_PER_SECOND = 200;
/** Whoever comes with a signature that has expired hears of it when he joins, and needs no more for that. */
const MAX_BYTES_OF_STRANGERS = 16 * 1024;

/** While more wait, nothing more is read from the socket. */
const MAX_WAITING_FRAMES = 3;

/** A client that doesn't read loses its socket; it comes back and is told everything anew. */
const MAX_WAITING_BYTES = 1024 * 1024;

/** Who opened the socket, as it says itself: only a signature shows it. */
export interface Caller {
  readonly userId: string;
  readonly appId: number;
  readonly signature: string;
  /** The signature in the address is valid. */
  readonly isKnown: boolean;
  readonly address: string;
  readonly serviceAddress: string;
}

/** Gives the answer's data; throws a `Refusal`. */
export type CommandHandler = (client: SignalClient, command: string, data: JsonRecord) => unknown;

/** One signal socket: reads its frames one after the other, and writes answers and pushes. */
export class SignalClient implements MemberClient {
  roundTrip = 0;
  readonly closed: Promise<unknown>;
  private ownSeat: Seat | undefined;
  private work: Promise<void> = Promise.resolve();
  private waitingFrames = 0;
  private framesThisSecond = 0;
  private pingedAt: number | undefined;
  private heardAt = performance.now();
  private readonly timers: NodeJS.Timeout[];

  constructor(
    readonly caller: Caller,
    private readonly socket: WebSocket,
    private readonly rooms: Rooms,
    private readonly handleCommand: CommandHandler,
    private readonly turns: Turns,
  ) {
    this.closed = new Promise((resolve) => socket.on("close", resolve));
    socket.on(
      "message",
      unattended((bytes: Buffer) => this.handleFrame(bytes)),
    );
    socket.on("pong", () => this.handlePong());
    socket.on("close", (code) => this.handleClosed(code));
    // A frame that breaks the protocol or a limit closes the socket; there is nobody left to tell.
    socket.on("error", () => socket.terminate());
    this.timers = [
      setInterval(() => this.ping(), PING_INTERVAL_MS),
      setInterval(() => (this.framesThisSecond = 0), 1000),
      setTimeout(() => this.closeUnused(), MAX_WAIT_FOR_ENTRANCE_MS),
    ];
    this.push(SignalCommandCode.CHANNEL_SETUP_RESULT, {
      clientIp: caller.address,
      signalInnerIp: caller.serviceAddress,
      svrTime: Date.now(),
    });
  }

  /** Missing once the member has left or another socket has taken over. */
  get seat(): Seat | undefined {
    return this.ownSeat?.member.client === this ? this.ownSeat : undefined;
  }

  set seat(seat: Seat | undefined) {
    this.ownSeat = seat;
  }

  get isOpen(): boolean {
    return this.socket.readyState === WebSocket.OPEN;
  }

  push(command: SignalCommandCode, data: object): void {
    this.send({ cmd: command, code: AnswerCode.OK, data });
  }

  close(code: number): void {
    this.socket.close(code);
  }

  terminate(): void {
    this.socket.terminate();
  }

  private handleFrame(bytes: Buffer): void {
    this.heardAt = performance.now();
    this.framesThisSecond += 1;
    if (!this.caller.isKnown && bytes.length > MAX_BYTES_OF_STRANGERS) {
      this.terminate();
      return;
    }
    if (this.framesThisSecond > MAX_FRAMES_PER_SECOND) {
      this.close(CloseCode.POLICY_VIOLATED);
      return;
    }

    this.waitingFrames += 1;
    if (this.waitingFrames > MAX_WAITING_FRAMES) this.socket.pause();
    this.work = this.work.then(unattended(() => this.answerInTurn(bytes)));
  }

  private async answerInTurn(bytes: Buffer): Promise<void> {
    // Strangers share their time, and are waited for no longer than they wait.
    const { isKnown, userId } = this.caller;
    if (!isKnown && !this.isOpen) return;
    await new Promise<void>((resolve) => {
      const forget = this.turns.take(isKnown ? userId : "", bytes.length, () =>
        resolve(this.answer(bytes.toString())),
      );
      if (isKnown) return;
      this.socket.once("close", () => {
        forget();
        resolve();
      });
    });
    this.waitingFrames -= 1;
    if (this.waitingFrames === 0 && this.socket.isPaused) this.socket.resume();
  }

  private async answer(text: string): Promise<void> {
    const frame = parseRecord(text);
    const { cmd, seq, data } = frame ?? {};
    if (!Number.isSafeInteger(seq)) return;

    const command = String(cmd);
    const answer = { cmd: answerOf(command), seq: seq as number };
    try {
      const record = typeof data === "object" && data !== null ? (data as JsonRecord) : {};
      const content = await this.handleCommand(this, command, record);
      if (content === undefined) return;
      const isJoin = answer.cmd === SignalCommandCode.JOIN_ROOM_RESULT;
      const tinyId = isJoin ? this.seat?.member.tinyId : undefined;
      this.send({ ...answer, code: AnswerCode.OK, message: "", data: content, tinyId });
    } catch (error) {
      const isRefusal = error instanceof Refusal;
      if (!isRefusal) console.error(`The media request ${command} failed:`, error);
      const code = isRefusal ? error.code : AnswerCode.SERVICE_FAULT;
      const message = isRefusal ? error.message : "The service failed";
      this.send({ ...answer, code, message, data: {} });
    }
  }

  /** Some commands get no answer, whatever becomes of them. */
  private send(frame: Omit<IncomingSignalFrame, "cmd"> & { cmd: number | undefined }): void {
    if (!this.isOpen || frame.cmd === undefined) return;
    if (this.socket.bufferedAmount > MAX_WAITING_BYTES) this.socket.terminate();
    else this.socket.send(JSON.stringify(frame));
  }

  private ping(): void {
    if (performance.now() - this.heardAt > MAX_SILENCE_MS) {
      this.socket.terminate();
      return;
    }
    this.pingedAt ??= performance.now();
    this.socket.ping();
  }

  private handlePong(): void {
    this.heardAt = performance.now();
    if (this.pingedAt !== undefined) this.roundTrip = Math.round(this.heardAt - this.pingedAt);
    this.pingedAt = undefined;
  }

  private closeUnused(): void {
    if (!this.ownSeat) this.close(CloseCode.NORMAL);
  }

  private handleClosed(code: number): void {
    this.timers.forEach(clearInterval);
    // A join may still be under way.
    this.work = this.work.then(
      unattended(() => {
        if (!this.seat) return;
        const hasLeft = code === CloseCode.NORMAL || code === CloseCode.GOING_AWAY;
        if (hasLeft) this.rooms.leave(this.seat, PeerLeaveReason.LEFT);
        else this.rooms.handleLostClient(this.seat, performance.now() - this.heardAt);
      }),
    );
  }
}

function answerOf(command: string): SignalCommandCode | undefined {
  const isKnown = Object.values<string>(SignalCommand).includes(command);
  return isKnown ? ANSWER_OF_COMMAND[command as SignalCommand] : SignalCommandCode.CUSTOM_CMD_RES;
}
