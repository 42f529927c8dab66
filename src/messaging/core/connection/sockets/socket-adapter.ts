import { Emitter } from "#common";

import { ChatCore } from "../../client-hub.ts";
import { getMiniApp } from "../../mini-app/mini-app.ts";
import { decodeFrame, type Frame } from "../../packets/frame-codec.ts";
import { getSteadyTime } from "../../timing/steady-clock.ts";
import { IN_NODE, IS_WORKER_AVAILABLE } from "../../utils/platform.ts";
import { randomInt } from "../../utils/random.ts";
import { BrowserSocket } from "./browser-socket.ts";
import type { SocketBackend, SocketHandlers, SocketObject } from "./socket-backend.ts";
import { WorkerSocket } from "./worker-socket.ts";

const CONNECTED = 0;
const CONNECTING = 1;
const DISCONNECTED = 2;

/** The state in which a platform's socket object says that it is closed. */
const CLOSED_SOCKET = 3;

export interface SocketEvents {
  connect: unknown;
  /** The frame's text, in the order in which the frames came. */
  message: string;
  close: unknown;
  error: unknown;
  sendFail: unknown;
}

/** One connection to one address, whatever the platform's sockets are like. It starts connecting at once. */
export class SocketAdapter {
  private _readyState: typeof CONNECTED | typeof CONNECTING | typeof DISCONNECTED = DISCONNECTED;
  private readonly _id = randomInt();
  private readonly _emitter = new Emitter<{
    [Name in keyof SocketEvents]: [payload: SocketEvents[Name]];
  }>();
  private readonly _handlers: SocketHandlers = {
    onOpen: (event) => {
      if (this._readyState !== CONNECTING) return;

      this._readyState = CONNECTED;
      this._emitter.emit("connect", event);
    },
    onMessage: ({ data }) => this.handleFrame(data),
    onClose: (event) => this.handleEnd("close", event),
    onError: (error) => this.handleEnd("error", error),
    onSendFail: (error) => this.handleEnd("sendFail", error),
  };
  private readonly _socket = chooseBackend(this._handlers);
  private _ws: SocketObject | undefined;
  private openedAt = 0;
  /** A compressed frame, and what has come behind it. */
  private readonly waitingTexts: (string | Promise<string>)[] = [];

  constructor(private readonly _url: string) {
    this.open();
  }

  /** While there is no connection the frame is dropped, and a lost connection is opened again. */
  send(frame: Frame): void {
    if (this._readyState === CONNECTED) {
      this._socket?.send(frame);
    } else if (this._readyState === DISCONNECTED) {
      this.close();
      this.open();
    }
  }

  /** For good: nobody hears anything of this connection any more. */
  disconnect(): void {
    this._emitter.removeAllListeners();
    this.close();
  }

  getId(): number {
    return this._id;
  }

  isConnected(): boolean {
    return this._readyState === CONNECTED;
  }

  /** How long the attempt under way has taken so far, if there is one. */
  getConnectingTime(): number | undefined {
    return this._readyState === CONNECTING ? getSteadyTime() - this.openedAt : undefined;
  }

  /** A page that was frozen may have missed the news that its socket was closed. */
  isSocketClosed(): boolean {
    return this._ws?.readyState === CLOSED_SOCKET;
  }

  on<Name extends keyof SocketEvents>(
    event: Name,
    listener: (payload: SocketEvents[Name]) => void,
    context?: unknown,
  ): void {
    this._emitter.on(event, listener, context);
  }

  private open(): void {
    if (!this._socket) return;

    this._readyState = CONNECTING;
    this.openedAt = getSteadyTime();
    this._ws = this._socket.open(this._url);
    this._socket.bind(this._handlers);
  }

  private close(): void {
    this._readyState = DISCONNECTED;
    this._socket?.unbind();
    this._socket?.disconnect();
  }

  private handleEnd(event: "close" | "error" | "sendFail", details: unknown): void {
    this._readyState = DISCONNECTED;
    this._emitter.emit(event, details);
  }

  private handleFrame(frame: Frame): void {
    const text = decodeFrame(frame);
    if (typeof text === "string" && this.waitingTexts.length === 0) {
      this._emitter.emit("message", text);
      return;
    }

    this.waitingTexts.push(text);
    if (this.waitingTexts.length === 1) void this.emitWaitingTexts();
  }

  private async emitWaitingTexts(): Promise<void> {
    while (this.waitingTexts.length > 0) {
      this._emitter.emit("message", await this.waitingTexts[0]);
      void this.waitingTexts.shift();
      if (this.waitingTexts.length > 0) await beginNextTask();
    }
  }
}

/**
 * Sockets hand over each frame in a task of its own. All functions that wait for an answer go on before the next task,
 * however many wait for each other: so they know of the answer before they hear of newer messages.
 */
function beginNextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(undefined);
  });
}

function chooseBackend({ onError }: SocketHandlers): SocketBackend | undefined {
  const miniApp = getMiniApp();
  if (miniApp) return miniApp.createSocket(onError);
  if (IN_NODE) return undefined;
  return isWorkerAllowed() ? new WorkerSocket() : new BrowserSocket();
}

function isWorkerAllowed(): boolean {
  if (!IS_WORKER_AVAILABLE || !WorkerSocket.isUsable) return false;

  const setting = ChatCore.store.get("cloudConfig")?.get("isWorkerEnabled");
  return setting === undefined || setting === "1";
}
