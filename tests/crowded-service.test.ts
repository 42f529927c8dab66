/*
 * Crowds a service that is started with a limit of 1024 open files, and checks that it still
 * answers. Anna logs in before the crowd arrives, and Ben's socket is opened after it, so both an
 * old and a new connection are tried while the crowd's sockets have not yet been destroyed on this
 * side.
 */
import { once } from "node:events";
import { request, type IncomingMessage } from "node:http";
import { connect, type Socket } from "node:net";

import { expect, test } from "@playwright/test";

import { TestClient } from "../services/testing/test-client.ts";

import { PASSWORD } from "./fixtures.ts";
import { LocalService } from "./service.ts";

const MAX_OPEN_FILES = 1024;

test("a service with as many sockets as it can have goes on for whoever is logged in or comes anew", async () => {
  const service = await LocalService.start({}, MAX_OPEN_FILES);
  const port = Number(new URL(service.address).port);
  const openSocket = async () => {
    // A socket that emits an error without a listener would end the test run, and a crowded
    // service may well drop some of these.
    const socket = connect(port, "127.0.0.1").on("error", () => {});
    await once(socket, "connect");
    return socket;
  };
  const person = { username: "Anna", nickname: "Anna", password: PASSWORD };
  const anna = await TestClient.connect(port);
  await anna.logIn(await service.post("/api/auth/register", person));

  // Twice the limit, 2048 connections, is more than the service can hold at once.
  const crowd = await Promise.all(Array.from({ length: 2 * MAX_OPEN_FILES }, openSocket));
  expect(await register(await openSocket(), "Ben-")).toBe(200);
  const { ErrorCode } = await anna.ask("openim.getmsg", { Cookie: "", SyncFlag: 0 });
  expect(ErrorCode).toBe(0);

  for (const socket of crowd) socket.destroy();
  anna.close();
  await service.stop();
});

async function register(socket: Socket, username: string): Promise<number | undefined> {
  const asking = request({
    // The request goes over the socket it is given, which is already connected, and opens none of
    // its own.
    createConnection: () => socket,
    method: "POST",
    path: "/api/auth/register",
    headers: { "Content-Type": "application/json", Host: "localhost" },
  });
  asking.end(JSON.stringify({ username, nickname: username, password: PASSWORD }));
  const [answer] = (await once(asking, "response")) as [IncomingMessage];
  return answer.statusCode;
}
