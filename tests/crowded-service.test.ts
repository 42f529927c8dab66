import { once } from "node:events";
import { request, type IncomingMessage } from "node:http";
import { connect, type Socket } from "node:net";

import { expect, test } from "@playwright/test";

import { PASSWORD } from "./fixtures.ts";
import { LocalService } from "./service.ts";

const MAX_OPEN_FILES = 1024;

test("a service with as many sockets as it can have goes on writing", async () => {
  const service = await LocalService.start({}, MAX_OPEN_FILES);
  const port = Number(new URL(service.address).port);
  const openSocket = async () => {
    const socket = connect(port, "127.0.0.1").on("error", () => {});
    await once(socket, "connect");
    return socket;
  };

  const early = await openSocket();
  const crowd = await Promise.all(Array.from({ length: 2 * MAX_OPEN_FILES }, openSocket));
  expect(await register(early, "Anna")).toBe(200);

  for (const socket of crowd) socket.destroy();
  await expect(async () => expect(await register(await openSocket(), "Ben-")).toBe(200)).toPass();
  await service.stop();
});

async function register(socket: Socket, username: string): Promise<number | undefined> {
  const asking = request({
    createConnection: () => socket,
    method: "POST",
    path: "/api/auth/register",
    headers: { "Content-Type": "application/json", Host: "localhost" },
  });
  asking.end(JSON.stringify({ username, nickname: username, password: PASSWORD }));
  const [answer] = (await once(asking, "response")) as [IncomingMessage];
  return answer.statusCode;
}
