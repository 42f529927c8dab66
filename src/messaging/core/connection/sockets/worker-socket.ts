import type { Frame } from "../../packets/frame-codec.ts";
import type { SocketBackend, SocketHandlers } from "./socket-backend.ts";

/**
 * How much the worker hands over in one go. A slow page draws itself between any two tasks, so with a task for each
 * frame it would fall ever further behind a service that has much to say.
 */
const EVENTS_AT_ONCE = 16;

/** Runs in the worker, which gets no more than its text: it uses nothing of this file. */
function serveSocket(eventsAtOnce: number): void {
  let socket: WebSocket | undefined;
  let isPageReady = true;
  const waiting: WorkerEvent[] = [];
  const tell = (event: WorkerEvent) => {
    waiting.push(event);
    handOver();
  };
  const handOver = () => {
    if (!isPageReady || waiting.length === 0) return;

    isPageReady = false;
    postMessage(waiting.splice(0, eventsAtOnce));
  };
  const describe = (error: Partial<Error>) => ({ message: error.message, name: error.name });
  globalThis.onmessage = ({ data: command }: MessageEvent<WorkerCommand>) => {
    if (command.type === "CONNECT") {
      socket = new WebSocket(command.url);
      socket.binaryType = "arraybuffer";
      socket.onopen = ({ type, timeStamp }) => tell({ type: "OPEN", data: { type, timeStamp } });
      socket.onmessage = ({ data }) => tell({ type: "MESSAGE", data });
      socket.onclose = ({ code, reason, timeStamp }) =>
        tell({ type: "CLOSE", data: { code, reason, timeStamp } });
      socket.onerror = (error) => tell({ type: "ERROR", data: describe(error as object) });
    } else if (command.type === "SEND") {
      try {
        socket?.send(command.data);
      } catch (error) {
        tell({ type: "SEND_FAIL", error: describe(error as Error) });
      }
    } else if (command.type === "READY") {
      isPageReady = true;
      handOver();
    } else if (command.type === "DISCONNECT") {
      socket?.close();
      socket = undefined;
    }
  };
}

type WorkerCommand =
  | { readonly type: "CONNECT"; readonly url: string }
  | { readonly type: "SEND"; readonly data: Frame }
  /** The page has begun with what it was handed, and takes more. */
  | { readonly type: "READY" }
  | { readonly type: "DISCONNECT" };

interface WorkerEvent {
  readonly type: string;
  readonly data?: unknown;
  readonly error?: unknown;
}

/** A WebSocket in a background worker: a busy page does not keep it from reading. */
export class WorkerSocket implements SocketBackend {
  /** False once a worker could not start, as on pages whose security policy forbids inline workers. */
  static isUsable = true;

  private worker: Worker | undefined;
  private scriptUrl = "";
  private handlers: SocketHandlers | undefined;

  open(url: string): object {
    const script = new Blob([`(${serveSocket})(${EVENTS_AT_ONCE})`], { type: "text/javascript" });
    this.scriptUrl = URL.createObjectURL(script);
    try {
      this.worker = new Worker(this.scriptUrl);
    } catch (error) {
      WorkerSocket.isUsable = false;
      throw error;
    }
    this.listen(this.worker);
    this.post({ type: "CONNECT", url });
    return this.worker;
  }

  send(frame: Frame): void {
    try {
      this.post({ type: "SEND", data: frame });
    } catch (error) {
      this.handlers?.onSendFail(error);
    }
  }

  bind(handlers: SocketHandlers): void {
    this.handlers = handlers;
  }

  unbind(): void {
    this.handlers = undefined;
  }

  disconnect(): void {
    this.post({ type: "DISCONNECT" });
    this.worker?.terminate();
    this.worker = undefined;
    URL.revokeObjectURL(this.scriptUrl);
  }

  /**
   * Each event of a handful has a listener of its own: browsers let all that waits for a promise go on between two
   * listeners, as between two tasks, so whoever has asked knows the answer before newer messages are told.
   */
  private listen(worker: Worker): void {
    for (let index = 0; index < EVENTS_AT_ONCE; index++) {
      worker.addEventListener("message", ({ data: events }: MessageEvent<WorkerEvent[]>) => {
        if (worker !== this.worker) return;

        if (index === 0) this.post({ type: "READY" });
        if (index < events.length) this.handleEvent(events[index]);
      });
    }
    worker.addEventListener("error", (event) => {
      WorkerSocket.isUsable = false;
      this.handlers?.onError(event);
    });
  }

  private handleEvent(event: WorkerEvent): void {
    switch (event.type) {
      case "MESSAGE":
        return this.handlers?.onMessage(event as { data: Frame });
      case "OPEN":
        return this.handlers?.onOpen(event);
      case "CLOSE":
        return this.handlers?.onClose(event);
      case "ERROR":
        return this.handlers?.onError(event);
      case "SEND_FAIL":
        return this.handlers?.onSendFail(event);
    }
  }

  private post(command: WorkerCommand): void {
    this.worker?.postMessage(command);
  }
}
