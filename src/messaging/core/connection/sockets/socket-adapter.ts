import { ChatCore } from "../../client-hub.ts";
import { EventEmitter, type EventListener } from "../../events/event-emitter.ts";
import type { Frame } from "../../packets/frame-codec.ts";
import {
  IN_ALIPAY_MINI_APP,
  IN_MINI_APP,
  IN_NODE,
  IS_WORKER_AVAILABLE,
} from "../../utils/platform.ts";
import { randomInt } from "../../utils/random.ts";
import { AlipaySocket } from "./alipay-socket.ts";
import { BrowserSocket } from "./browser-socket.ts";
import { MiniAppSocket } from "./mini-app-socket.ts";
import type { SocketBackend, SocketHandlers, SocketObject } from "./socket-backend.ts";
import { WorkerSocket } from "./worker-socket.ts";

const CONNECTED = 0;
const CONNECTING = 1;
const DISCONNECTED = 2;

/** The state in which a platform's socket object says that it is closed. */
const CLOSED_SOCKET = 3;

export interface SocketEvents {
  connect: { readonly socketId: number; readonly event: unknown };
  message: { readonly data: Frame };
  close: { readonly socketId: number; readonly event: unknown };
  error: { readonly socketId: number; readonly error: unknown };
  sendFail: { readonly socketId: number; readonly error: unknown };
}

/** One connection to one address, whatever the platform's sockets are like. It starts connecting at once. */
export class SocketAdapter {
  private _readyState: typeof CONNECTED | typeof CONNECTING | typeof DISCONNECTED = DISCONNECTED;
  private readonly _id = randomInt();
  private readonly _emitter = new EventEmitter();
  private readonly _handlers: SocketHandlers = {
    onOpen: (event) => {
      if (this._readyState !== CONNECTING) return;

      this._readyState = CONNECTED;
      this.emit("connect", { socketId: this._id, event });
    },
    onMessage: (message) => this.emit("message", message),
    onClose: (event) => {
      this._readyState = DISCONNECTED;
      this.emit("close", { socketId: this._id, event });
    },
    onError: (error) => {
      this._readyState = DISCONNECTED;
      this.emit("error", { socketId: this._id, error });
    },
    onSendFail: (error) => {
      this._readyState = DISCONNECTED;
      this.emit("sendFail", { socketId: this._id, error });
    },
  };
  private readonly _socket = chooseBackend(this._handlers);
  private _ws: SocketObject | undefined;

  constructor(private readonly _url: string) {
    this.connect();
  }

  connect(): void {
    this.doOpen();
    this._socket?.bind(this._handlers);
  }

  doOpen(): void {
    if (!this._socket || this._readyState !== DISCONNECTED) return;

    this._readyState = CONNECTING;
    this._ws = this._socket.open(this._url);
  }

  /** While there is no connection the frame is dropped, and a lost connection is opened again. */
  send(frame: Frame): void {
    if (this._readyState === CONNECTED) this._socket?.send(frame);
    else this.reconnect();
  }

  reconnect(): void {
    if (this._readyState !== DISCONNECTED) return;

    this.disconnect();
    this.connect();
  }

  disconnect(): void {
    this._readyState = DISCONNECTED;
    this._socket?.unbind();
    this._socket?.disconnect();
  }

  getId(): number {
    return this._id;
  }

  isConnected(): boolean {
    return this._readyState === CONNECTED;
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
    this._emitter.on(event, listener as EventListener, context);
  }

  off<Name extends keyof SocketEvents>(
    event: Name,
    listener: (payload: SocketEvents[Name]) => void,
    context?: unknown,
  ): void {
    this._emitter.off(event, listener as EventListener, context);
  }

  private emit<Name extends keyof SocketEvents>(event: Name, payload: SocketEvents[Name]): void {
    this._emitter.emit(event, payload);
  }
}

function chooseBackend({ onError }: SocketHandlers): SocketBackend | undefined {
  if (IN_ALIPAY_MINI_APP) return new AlipaySocket();
  if (IN_MINI_APP) return new MiniAppSocket(onError);
  if (IN_NODE) return undefined;
  return isWorkerAllowed() ? new WorkerSocket() : new BrowserSocket();
}

function isWorkerAllowed(): boolean {
  if (!IS_WORKER_AVAILABLE || !WorkerSocket.isUsable) return false;

  const setting = ChatCore.store.get("cloudConfig")?.get("isWorkerEnabled");
  return setting === undefined || setting === "1";
}
