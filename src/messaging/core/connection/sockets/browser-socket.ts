import type { Frame } from "../../packets/frame-codec.ts";
import type { SocketBackend, SocketHandlers } from "./socket-backend.ts";

/** The page's own WebSocket. */
export class BrowserSocket implements SocketBackend {
  private socket: WebSocket | undefined;
  private onSendFail: SocketHandlers["onSendFail"] | undefined;

  open(url: string): WebSocket {
    this.socket = new WebSocket(url);
    return this.socket;
  }

  send(frame: Frame): void {
    try {
      this.socket?.send(frame);
    } catch (error) {
      this.onSendFail?.(error);
    }
  }

  bind({ onOpen, onMessage, onClose, onError, onSendFail }: SocketHandlers): void {
    this.onSendFail = onSendFail;
    if (!this.socket) return;

    this.socket.binaryType = "arraybuffer";
    this.socket.onopen = onOpen;
    this.socket.onmessage = onMessage;
    this.socket.onclose = onClose;
    this.socket.onerror = onError;
  }

  unbind(): void {
    if (!this.socket) return;

    this.socket.onopen = null;
    this.socket.onmessage = null;
    this.socket.onclose = null;
    // Script hosts end the program over an error that nobody hears, such as that of a socket given up early.
    this.socket.onerror = () => {};
  }

  disconnect(): void {
    this.socket?.close();
    this.socket = undefined;
  }
}
