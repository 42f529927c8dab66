import type { Frame } from "../../packets/frame-codec.ts";
import type { SocketBackend, SocketHandlers } from "./socket-backend.ts";

/** Runs in the worker. It shares nothing with the page and speaks the messages named below. */
const WORKER_SCRIPT = `
let socket = null;
const describe = (error) => ({ message: error.message, name: error.name });
const commands = {
  CONNECT({ url }) {
    socket = new WebSocket(url);
    socket.binaryType = "arraybuffer";
    socket.onopen = ({ type, timeStamp }) => postMessage({ type: "OPEN", data: { type, timeStamp } });
    socket.onmessage = ({ data }) => postMessage({ type: "MESSAGE", data });
    socket.onclose = ({ code, reason, timeStamp }) =>
      postMessage({ type: "CLOSE", data: { code, reason, timeStamp } });
    socket.onerror = (error) => postMessage({ type: "ERROR", data: describe(error) });
  },
  SEND({ data }) {
    try {
      socket.send(data);
    } catch (error) {
      postMessage({ type: "SEND_FAIL", error: describe(error) });
    }
  },
  DISCONNECT() {
    if (socket) socket.close();
    socket = null;
  },
};
onmessage = ({ data }) => commands[data.type] && commands[data.type](data);
`;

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
    this.scriptUrl = URL.createObjectURL(new Blob([WORKER_SCRIPT], { type: "text/javascript" }));
    try {
      this.worker = new Worker(this.scriptUrl);
    } catch (error) {
      WorkerSocket.isUsable = false;
      throw error;
    }
    this.worker.postMessage({ type: "CONNECT", url });
    return this.worker;
  }

  send(frame: Frame): void {
    try {
      this.worker?.postMessage({ type: "SEND", data: frame });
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
    this.worker?.postMessage({ type: "DISCONNECT" });
    this.worker?.terminate();
    this.worker = undefined;
    URL.revokeObjectURL(this.scriptUrl);
  }
}
