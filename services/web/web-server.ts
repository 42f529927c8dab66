import { open } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { pipeline, type Duplex } from "node:stream";
import { useReadingThread } from "../spare-threads.ts";
import { unattended } from "../unattended.ts";
import { AnswerOrder } from "./answer-order.ts";
import { refuseForeign, type OwnPage } from "./own-page.ts";
import { Places } from "./places.ts";
import { toWebRequest, type FilePart, type WebReply, type WebRequest } from "./web-request.ts";

/** Answers the requests that are its own and leaves the others. */
export type WebRoute = (request: WebRequest) => Promise<WebReply | undefined> | undefined;

/** Takes over the connection of a browser that asks for a socket. */
export type SocketRoute = (message: IncomingMessage, socket: Duplex, firstBytes: Buffer) => void;

/** For what is opened by itself, such as an uploaded file: it may load and run nothing. */
const STRICTEST_POLICY = "default-src 'none'; frame-ancestors 'none'";

/** What is read and not taken waits in memory, for everybody who downloads something. */
const READ_AT_ONCE_BYTES = 64 * 1024;

/** Whoever sends nothing of a request for so long, or takes nothing of an answer, is cut off. */
const MAX_PAUSE_MS = 60_000;

/** Serves the first route that has an answer. Other websites get none, whatever they ask for. */
export function createWebServer(
  ownPage: OwnPage,
  routes: readonly WebRoute[],
  openSocket: SocketRoute,
  { places = new Places(), maxPauseMs = MAX_PAUSE_MS } = {},
): Server {
  const replyTo = async (message: IncomingMessage): Promise<WebReply> => {
    if (!ownPage.hasSent(message.headers)) return refuseForeign(message.headers);
    try {
      return await answer(routes, toWebRequest(message));
    } catch (error) {
      console.error(`${message.method} request failed:`, error);
      return { status: 500, body: "" };
    }
  };
  const order = new AnswerOrder();
  const server = createServer(
    {
      // A large file may need many minutes on a phone's line.
      requestTimeout: 0,
      headersTimeout: maxPauseMs,
      connectionsCheckingInterval: maxPauseMs,
    },
    unattended(async (message: IncomingMessage, response: ServerResponse) => {
      await order.waitForTurn(message, response);
      message.setTimeout(maxPauseMs).once("end", () => {
        if (!response.headersSent) message.setTimeout(0);
      });
      const reply = await replyTo(message);
      response.setTimeout(maxPauseMs);
      send(message, response, reply);
    }),
  );

  server.maxConnections = places.maxCount;
  server.on(
    "connection",
    unattended((socket: Socket) => places.take(socket)),
  );
  server.on(
    "upgrade",
    unattended((message: IncomingMessage, socket: Duplex, firstBytes: Buffer) => {
      // From here on nobody else listens, and an error that nobody hears ends the process.
      socket.on("error", () => socket.destroy());
      if (ownPage.hasSent(message.headers)) openSocket(message, socket, firstBytes);
      else socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
    }),
  );
  return server;
}

async function answer(routes: readonly WebRoute[], request: WebRequest): Promise<WebReply> {
  for (const route of routes) {
    const reply = await route(request);
    if (reply) return reply;
  }
  return { status: 404, body: "" };
}

function send(message: IncomingMessage, response: ServerResponse, reply: WebReply): void {
  // An unread rest of a body would be taken for the next request.
  if (!message.complete) response.setHeader("Connection", "close");
  response.setHeader("X-Content-Type-Options", "nosniff");
  response.setHeader("Content-Security-Policy", STRICTEST_POLICY);
  const { status = 200, headers, body } = reply;
  const isFilePart = typeof body === "object" && "file" in body;
  const length = isFilePart ? body.length : Buffer.byteLength(body);
  response.writeHead(status, { ...headers, "Content-Length": length });
  if (message.method === "HEAD") response.end();
  else if (isFilePart) sendFilePart(response, body);
  else response.end(body);
}

function sendFilePart(response: ServerResponse, part: FilePart): void {
  pipeline(readPart(part), response, (error) => {
    // Players leave in the middle whenever somebody moves on.
    if (error && error.code !== "ERR_STREAM_PREMATURE_CLOSE") {
      console.error(`${part.file} could not be sent:`, error);
    }
  });
}

async function* readPart({ file, start, length }: FilePart): AsyncGenerator<Buffer> {
  const source = await open(file);
  try {
    const end = start + length;
    for (let position = start; position < end;) {
      const piece = Buffer.allocUnsafe(Math.min(READ_AT_ONCE_BYTES, end - position));
      const { bytesRead } = await useReadingThread(() =>
        source.read(piece, 0, piece.length, position),
      );
      if (bytesRead === 0) throw new Error(`It ends before ${end}`);
      position += bytesRead;
      yield piece.subarray(0, bytesRead);
    }
  } finally {
    await source.close();
  }
}
