/*
 * Turns upgrade requests of an HTTP server into messaging connections and keeps each in a set
 * until it is closed. Requests and closings are passed on to the handler from the constructor,
 * while turns, slow readers and places are shared by the connections of one server. A timer goes
 * through the same set and closes those that have been silent too long; `close` stops it and waits
 * until the connections have ended.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { Socket } from "node:net";
import { MAX_FRAME_BYTES, SocketPath } from "#messaging/protocol";
import { WebSocketServer } from "ws";
import { ClientConnection, type RequestHandler } from "./connection.ts";
import { MAX_SILENCE_MS } from "./silence.ts";
import { SlowReaders } from "./slow-readers.ts";
import { Turns } from "../requests/turns.ts";
import { Places } from "../web/places.ts";
import { setInterval } from "../unattended.ts";

const MAX_CLIENT_ID_LENGTH = 64;

/**
 * A silent client may thus stay up to 10 seconds beyond the limit, about 160 instead of 150.
 */
const SILENCE_CHECK_INTERVAL_MS = 10_000;

/** Opens the messaging sockets on the server that also serves the page. */
export class SocketServer {
  private readonly server = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_FRAME_BYTES,
    // Large frames are compressed inside, in the way that the client reads.
    perMessageDeflate: false,
  });
  private readonly connections = new Set<ClientConnection>();
  private readonly turns = new Turns();
  private readonly slowReaders = new SlowReaders();
  /**
   * `unref` lets the process end although the timer is still running.
   */
  private readonly silenceCheck = setInterval(
    () => this.closeSilent(),
    SILENCE_CHECK_INTERVAL_MS,
  ).unref();

  constructor(
    private readonly handler: RequestHandler,
    private readonly places = new Places(),
  ) {}

  handleUpgrade(request: IncomingMessage, socket: Duplex, firstBytes: Buffer): void {
    // Without a question mark `query` is undefined, which gives no parameters and so ends in the
    // 404 below.
    const [path, query] = (request.url ?? "").split("?", 2);
    const parameters = new URLSearchParams(query);
    const clientId = parameters.get("instanceid") ?? "";
    const isKnownPath = path === SocketPath.Text || path === SocketPath.Binary;
    if (!isKnownPath || !clientId || clientId.length > MAX_CLIENT_ID_LENGTH) {
      // An upgrade comes with a bare socket and no response object, so the answer is written by
      // hand.
      socket.end("HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n");
      return;
    }

    this.server.handleUpgrade(request, socket, firstBytes, (webSocket) => {
      const client = {
        clientId,
        platform: Number(parameters.get("platform")) || 0,
        isBinary: path === SocketPath.Binary,
      };
      const handler: RequestHandler = {
        handleRequest: (from, clientRequest) => this.handler.handleRequest(from, clientRequest),
        handleLargeRequest: (from, clientRequest) =>
          this.handler.handleLargeRequest(from, clientRequest),
        handleClosed: (closed) => {
          // Taken out first, so that the handler is told of a connection that `close` and the
          // check for silence no longer see.
          this.connections.delete(closed);
          this.handler.handleClosed(closed);
        },
      };
      const { turns, slowReaders, places } = this;
      const connection = new ClientConnection(client, webSocket, socket as Socket, {
        handler,
        turns,
        slowReaders,
        places,
      });
      this.connections.add(connection);
    });
  }

  async close(): Promise<void> {
    clearInterval(this.silenceCheck);
    // The set is copied because connections leave it while they close.
    await Promise.all(
      [...this.connections].map((connection) => {
        connection.close();
        return connection.closed();
      }),
    );
  }

  private closeSilent(): void {
    // With the clock at 200,000 the limit is 50,000: whoever has been silent since then is closed.
    const limit = performance.now() - MAX_SILENCE_MS;
    for (const connection of this.connections) {
      if (connection.isSilentSince(limit)) connection.close();
    }
  }
}
