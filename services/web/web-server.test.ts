/*
 * Runs the real server on a loopback port and writes raw HTTP to it through a plain socket, so
 * that requests can be sent back to back, broken off or left unread. Each test hands its route to
 * a helper that starts the server and connects one client. The server is shared with the clean-up
 * after each test.
 */
import { once } from "node:events";
import { mkdtemp, rm, truncate, writeFile } from "node:fs/promises";
import type { Server } from "node:http";
import { connect, type AddressInfo, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, expect, it } from "vitest";
import { OwnPage } from "./own-page.ts";
import { createWebServer, type WebRoute } from "./web-server.ts";

let server: Server;
// Closing alone would only refuse new connections and wait for the open ones.
afterEach(() => {
  server.close();
  server.closeAllConnections();
});

/**
 * Port 0 lets the system choose a free one. Without the error listener, a connection reset by the
 * server would fail the run.
 */
async function open(route: WebRoute, maxPauseMs?: number): Promise<Socket> {
  server = createWebServer(new OwnPage([]), [route], () => {}, { maxPauseMs });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const socket = connect((server.address() as AddressInfo).port, "127.0.0.1");
  socket.on("error", () => {});
  return socket;
}

/**
 * Each extra header must bring its own line end, since the last one here is the blank line that
 * ends the head.
 */
function requestFor(path: string, headers = ""): string {
  return `GET ${path} HTTP/1.1\r\nHost: localhost\r\n${headers}\r\n`;
}

it("gives a connection one answer after the other", async () => {
  const steps: string[] = [];
  const client = await open(async ({ path }) => {
    steps.push(`${path} begins`);
    // The first takes longest.
    await new Promise((resolve) => setTimeout(resolve, path === "/1" ? 50 : 0));
    steps.push(`${path} ends`);
    return { body: path };
  });
  // The last request closes the connection, without which reading the text would not end.
  client.write(requestFor("/1") + requestFor("/2") + requestFor("/3", "Connection: close\r\n"));

  // A body begins a line, which the "/1" in "HTTP/1.1" never does.
  expect((await text(client)).match(/^\/\d/gm)).toEqual(["/1", "/2", "/3"]);
  expect(steps).toEqual(["/1", "/2", "/3"].flatMap((path) => [`${path} begins`, `${path} ends`]));
});

it("cuts off whoever sends hundreds of requests without waiting for an answer", async () => {
  let count = 0;
  const client = await open(async () => {
    count += 1;
    return new Promise(() => {});
  });
  client.write(requestFor("/").repeat(300));
  await once(client.resume(), "close");
  // The first answer never comes, so the other 299 requests must not reach the route.
  expect(count).toBe(1);
});

it("cuts off whoever sends nothing more of a request for too long, and waits for a slow answer", async () => {
  const client = await open(async (request) => {
    const body = await request.readBody(100);
    await new Promise((resolve) => setTimeout(resolve, 300));
    return { body };
  }, 100);
  const start = requestFor("/", "Content-Length: 5\r\n");
  // The second request promises five bytes and brings three. The first answer takes 300 ms, longer
  // than the pause of 100 ms, and must still arrive.
  client.write(`${start}Hello${start}Hel`);
  // The second request is never complete.
  expect((await text(client)).match(/Hel+o?/g)).toEqual(["Hello"]);
});

it("cuts off whoever doesn't come to the point", async () => {
  const client = await open(async () => ({ body: "" }), 100);
  // Without its blank line the head never ends.
  client.write(requestFor("/").slice(0, -2));
  expect(await text(client)).toContain("408");
});

it("cuts off whoever takes nothing of a download for too long", async () => {
  const folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  const file = join(folder, "file");
  await writeFile(file, "");
  // More than the system takes in for a reader who sleeps.
  const length = 100 * 1024 * 1024;
  // This gives the file its length without writing 100 MiB.
  await truncate(file, length);
  const client = await open(async () => ({ body: { file, start: 0, length } }), 200);
  client.write(requestFor("/"));
  const [connection] = (await once(server, "connection")) as [Socket];
  await once(connection, "close");
  expect(connection.bytesWritten).toBeLessThan(length);
  client.destroy();
  await rm(folder, { recursive: true });
});
