/*
 * Keeps one client on a socket server under a fake clock and checks that it is still served after
 * 120 seconds of silence but cut off after 170.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { TestClient } from "../testing/test-client.ts";
import { SocketServer } from "./socket-server.ts";

test("waits for hidden pages, which browsers wake once a minute, and cuts off clients that are gone", async () => {
  // The clock is replaced before the socket server is made, because that starts its check for
  // silence at once. Timeouts stay real.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  const sockets = new SocketServer({
    handleRequest: () => {},
    handleLargeRequest: () => false,
    handleClosed: () => {},
  });
  const server = createServer().on("upgrade", (...request) => sockets.handleUpgrade(...request));
  await once(server.listen(0), "listening");
  const { socket } = await TestClient.connect((server.address() as AddressInfo).port);
  const isAnswered = async () => {
    socket.ping();
    return Promise.race([
      once(socket, "pong").then(() => true),
      once(socket, "close").then(() => false),
    ]);
  };

  vi.advanceTimersByTime(120_000);
  expect(await isAnswered()).toBe(true);
  // Together 170 seconds, beyond the limit of 150. This holds only as long as the ping above does
  // not count as a sign of life.
  vi.advanceTimersByTime(50_000);
  expect(await isAnswered()).toBe(false);

  await sockets.close();
  server.close();
  vi.useRealTimers();
});
