import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { toWebRequest, type WebReply, type WebRequest } from "./web-request.ts";

/** Answers the requests that are its own and leaves the others. */
export type WebRoute = (request: WebRequest) => Promise<WebReply | undefined> | undefined;

/** Serves the first route that has an answer. */
export function createWebServer(routes: readonly WebRoute[]): Server {
  return createServer((message, response) => {
    answer(routes, toWebRequest(message)).then(
      (reply) => send(message, response, reply),
      (error: unknown) => {
        console.error(`${message.method} request failed:`, error);
        send(message, response, { status: 500, body: "" });
      },
    );
  });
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
  response.writeHead(reply.status ?? 200, {
    ...reply.headers,
    "Content-Length": Buffer.byteLength(reply.body),
  });
  response.end(message.method === "HEAD" ? undefined : reply.body);
}
