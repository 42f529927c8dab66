/*
 * Fits a host's socket task to the `SocketBackend` interface. `open` has to come first, because
 * `bind`, `send` and `disconnect` work on the task that it stores and do nothing to a socket
 * without one.
 */
import type {
  SocketBackend,
  SocketHandlers,
  SocketObject,
} from "../connection/sockets/socket-backend.ts";
import type { Frame } from "../packets/frame-codec.ts";
import type { HostSocketTask, MiniAppHost } from "./host-api.ts";

export const CONNECT_HEADER = { "content-type": "application/json" };

/** The socket task of a mini-app host. */
export class MiniAppSocket implements SocketBackend {
  protected task: HostSocketTask | undefined;
  /**
   * Kept from `bind`, since hosts take a failure callback with each `send` and not as a listener.
   */
  private onSendFail: SocketHandlers["onSendFail"] | undefined;

  constructor(
    protected readonly host: MiniAppHost,
    private readonly onConnectFail?: SocketHandlers["onError"],
  ) {}

  open(url: string): SocketObject {
    // In uni-app the call returns a task only if it gets at least one callback; `complete` ensures
    // that even without `onConnectFail`.
    this.task = this.host.connectSocket({
      url,
      header: CONNECT_HEADER,
      complete: ignore,
      fail: this.onConnectFail,
    });
    return this.task as SocketObject;
  }

  send(frame: Frame): void {
    this.task?.send({ data: frame, fail: this.onSendFail });
  }

  bind({ onOpen, onMessage, onClose, onError, onSendFail }: SocketHandlers): void {
    this.onSendFail = onSendFail;
    this.task?.onClose(onClose);
    this.task?.onOpen(onOpen);
    this.task?.onMessage(onMessage as Parameters<HostSocketTask["onMessage"]>[0]);
    this.task?.onError(onError);
  }

  /** The hosts have no way to take a handler back, only to replace it. */
  unbind(): void {
    this.bind({
      onOpen: ignore,
      onMessage: ignore,
      onClose: ignore,
      onError: ignore,
      onSendFail: ignore,
    });
  }

  disconnect(): void {
    // Once the task is dropped, `unbind` no longer reaches it, so handlers must be silenced before
    // this call.
    this.task?.close();
    this.task = undefined;
  }
}

export function ignore(): void {}
