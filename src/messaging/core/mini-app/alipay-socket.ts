import type { Frame } from "../packets/frame-codec.ts";
import { CONNECT_HEADER, ignore, MiniAppSocket } from "./mini-app-socket.ts";
import type { SocketHandlers, SocketObject } from "../connection/sockets/socket-backend.ts";

/** This host has one socket for everybody unless asked for more, and wraps what it receives once more. */
export class AlipaySocket extends MiniAppSocket {
  override open(url: string): SocketObject {
    this.task = this.host.connectSocket({
      url,
      header: CONNECT_HEADER,
      complete: ignore,
      multiple: true,
    });
    return this.task as SocketObject;
  }

  override bind(handlers: SocketHandlers): void {
    super.bind({
      ...handlers,
      onMessage: ({ data }) => handlers.onMessage(data as unknown as { readonly data: Frame }),
    });
  }
}
