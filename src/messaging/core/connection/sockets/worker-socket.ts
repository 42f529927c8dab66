import type { Frame } from "../../packets/frame-codec.ts";
import type { SocketBackend, SocketHandlers } from "./socket-backend.ts";

/** Runs in the worker, which gets no more than its text: it uses nothing of this file. */
function serveSocket(): void {
  let socket: WebSocket | undefined;
  const describe = (error: Partial<Error>) => ({ message: error.message, name: error.name });
  globalThis.onmessage = ({ data: command }: MessageEvent<WorkerCommand>) => {
    if (command.type === "CONNECT") {
      socket = new WebSocket(command.url);
      socket.binaryType = "arraybuffer";
      socket.onopen = ({ type, timeStamp }) =>
        postMessage({ type: "OPEN", data: { type, timeStamp } });
      socket.onmessage = ({ data }) => postMessage({ type: "MESSAGE", data });
      socket.onclose = ({ code, reason, timeStamp }) =>
        postMessage({ type: "CLOSE", data: { code, reason, timeStamp } });
      socket.onerror = (error) => postMessage({ type: "ERROR", data: describe(error as object) });
    } else if (command.type === "SEND") {
      try {
        socket?.send(command.data);
      } catch (error) {
        postMessage({ type: "SEND_FAIL", error: describe(error as Error) });
      }
    } else if (command.type === "DISCONNECT") {
      socket?.close();
      socket = undefined;
    }
  };
}

type WorkerCommand =
  | { readonly type: "CONNECT"; readonly url: string }
  | { readonly type: "SEND"; readonly data: Frame }
  | { readonly type: "DISCONNECT" };

interface WorkerMessage {
  readonly type: string;
  readonly data: Frame;
}

/** A WebSocket in a background worker: a busy page does not keep it from reading. */
export class WorkerSocket implements SocketBackend {
  /** False once a worker could not start, as on pages whose security policy forbids inline workers. */
  static isUsable = true;

  private worker: Worker | undefined;
  private scriptUrl = "";
  private onSendFail: SocketHandlers["onSendFail"] | undefined;

  open(url: string): object {
    const script = new Blob([`(${serveSocket})()`], { type: "text/javascript" });
    this.scriptUrl = URL.createObjectURL(script);
    try {
      this.worker = new Worker(this.scriptUrl);
    } catch (error) {
      WorkerSocket.isUsable = false;
      throw error;
    }
    this.post({ type: "CONNECT", url });
    return this.worker;
  }

  send(frame: Frame): void {
    try {
      this.post({ type: "SEND", data: frame });
    } catch (error) {
      this.onSendFail?.(error);
    }
  }

  bind(handlers: SocketHandlers): void {
    this.onSendFail = handlers.onSendFail;
    if (!this.worker) return;

    this.worker.onmessage = ({ data: message }: MessageEvent<WorkerMessage>) => {
      switch (message.type) {
        case "MESSAGE":
          return handlers.onMessage(message);
        case "OPEN":
          return handlers.onOpen(message);
        case "CLOSE":
          return handlers.onClose(message);
        case "ERROR":
          return handlers.onError(message);
        case "SEND_FAIL":
          return handlers.onSendFail(message);
      }
    };
    this.worker.onerror = (event) => {
      WorkerSocket.isUsable = false;
      handlers.onError(event);
    };
  }

  unbind(): void {
    if (!this.worker) return;

    this.worker.onmessage = null;
    this.worker.onerror = null;
  }

  disconnect(): void {
    this.post({ type: "DISCONNECT" });
    this.worker?.terminate();
    this.worker = undefined;
    URL.revokeObjectURL(this.scriptUrl);
  }

  private post(command: WorkerCommand): void {
    this.worker?.postMessage(command);
  }
}
