/*
 * Checks over a real loopback socket that a way kept beyond its socket's end drops an answer
 * quietly.
 */
import { createSocket } from "node:dgram";
import { expect, it } from "vitest";
import { UdpSockets, type Way } from "./udp-sockets.ts";

it("loses what is sent from an address that is gone, and takes no harm", async () => {
  let handleWay: (way: Way) => void;
  const arriving = new Promise<Way>((resolve) => (handleWay = resolve));
  const sockets = new UdpSockets("127.0.0.1", 0, (_datagram, way) => handleWay(way));
  const [{ ip, port }] = await sockets.open();
  const browser = createSocket("udp4");
  browser.send("anything", port, ip);
  const way = await arriving;
  await sockets.close();

  // Closing emptied the map of sockets, so sending returns before it touches the closed one.
  expect(() => way.send(Buffer.from("answer"))).not.toThrow();
  browser.close();
});
