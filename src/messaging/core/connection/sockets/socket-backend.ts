import type { Frame } from "../../packets/frame-codec.ts";

export interface SocketHandlers {
  readonly onOpen: (event: unknown) => void;
  readonly onMessage: (message: { readonly data: Frame }) => void;
  readonly onClose: (event: unknown) => void;
  readonly onError: (error: unknown) => void;
  /** A frame could not be handed over. */
  readonly onSendFail: (error: unknown) => void;
}

/** What a platform's own object for a connection tells of itself, if anything. */
export interface SocketObject {
  readonly readyState?: number;
}

/** A platform's way to a WebSocket. `bind` follows `open`, before anything can have happened. */
export interface SocketBackend {
  open(url: string): SocketObject;
  send(frame: Frame): void;
  bind(handlers: SocketHandlers): void;
  unbind(): void;
  disconnect(): void;
}
