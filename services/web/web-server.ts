import { createReadStream } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { pipeline, type Duplex } from "node:stream";
import { unattended } from "../unattended.ts";
import type { OwnPage } from "./own-page.ts";
import { toWebRequest, type FilePart, type WebReply, type WebRequest } from "./web-request.ts";

/** Answers the requests that are its own and leaves the others. */
export type WebRoute = (request: WebRequest) => Promise<WebReply | undefined> | undefined;

/** Takes over the connection of a browser that asks for a socket. */
export type SocketRoute = (message: IncomingMessage, socket: Duplex, firstBytes: Buffer) => void;

/** For what is opened by itself, such as an uploaded file: it may load and run nothing. */
const STRICTEST_POLICY = "default-src 'none'; frame-ancestors 'none'";

const READ_AT_ONCE_BYTES = 1024 * 1024;

const FOREIGN_REQUEST_TEXT =
  "The service answers its own page alone. To open the page under another name, add that to HOST_NAMES.";

/** Serves the first route that has an answer. Other websites get none, whatever they ask for. */
export function createWebServer(
  ownPage: OwnPage,
  routes: readonly WebRoute[],
  openSocket: SocketRoute,
): Server {
  const server = createServer((message, response) => {
    if (!ownPage.hasSent(message.headers)) {
      send(message, response, { status: 403, body: FOREIGN_REQUEST_TEXT });
      return;
    }
    answer(routes, toWebRequest(message)).then(
      (reply) => send(message, response, reply),
      (error: unknown) => {
        console.error(`${message.method} request failed:`, error);
        send(message, response, { status: 500, body: "" });
      },
    );
  });

  server.maxConnections = findConnectionLimit();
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

/** Half of the files that the process may open: for each connection there may be one to read, and the database needs some. */
function findConnectionLimit(): number {
  const { userLimits } = process.report.getReport() as unknown as {
    userLimits?: { open_files: { soft: number | "unlimited" } };
  };
  const limit = userLimits?.open_files.soft;
  return typeof limit === "number" ? Math.floor(limit / 2) : Infinity;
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

function sendFilePart(response: ServerResponse, { file, start, length }: FilePart): void {
  const part = createReadStream(file, {
    start,
    end: start + length - 1,
    highWaterMark: READ_AT_ONCE_BYTES,
  });
  pipeline(part, response, (error) => {
    // Players leave in the middle whenever somebody moves on.
    if (error && error.code !== "ERR_STREAM_PREMATURE_CLOSE") {
      console.error(`${file} could not be sent:`, error);
    }
  });
}
