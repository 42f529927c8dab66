/*
 * Exercises the scripted service over real WebSocket connections: which kind of frames each path
 * speaks, how answers are found by command, and who receives pushes. Both tests share one server,
 * so an answer set in the first still holds in the second. Each test opens its sockets through
 * connect, and these are closed after it.
 */
import { inflateSync } from "node:zlib";
import { afterEach, expect, test } from "vitest";

import { ScriptedServer } from "./scripted-server.ts";

const server = await ScriptedServer.start();
const sockets: WebSocket[] = [];

afterEach(() => sockets.splice(0).forEach((socket) => socket.close()));

async function connect(path: string): Promise<{ socket: WebSocket; next: () => Promise<unknown> }> {
  const socket = new WebSocket(`${server.address}${path}`);
  socket.binaryType = "arraybuffer";
  sockets.push(socket);
  await new Promise((resolve) => socket.addEventListener("open", resolve, { once: true }));
  // Hears one frame, and only if called before that frame arrives. Calling it right after a send
  // is early enough, because the answer cannot be delivered until the running code yields.
  const next = () =>
    new Promise((resolve) =>
      socket.addEventListener("message", (event) => resolve(event.data), { once: true }),
    );
  return { socket, next };
}

function frame(command: string, seq: number, body = {}): string {
  return JSON.stringify({ head: { servcmd: command, seq }, body });
}

test("answers by command, in text and in binary frames, and pushes after the login", async () => {
  const text = await connect("/info?");
  server.answer("openim.deletemsg", { ErrorCode: 5 });
  text.socket.send(frame("openim.deletemsg", 7));
  expect(JSON.parse(String(await text.next()))).toMatchObject({
    head: { servcmd: "openim.deletemsg", seq: 7 },
    body: { ErrorCode: 5 },
  });

  const binary = await connect("/binfo?");
  binary.socket.send(Buffer.from(frame("im_open_status.wslogin", 8)));
  const answer = Buffer.from((await binary.next()) as ArrayBuffer);
  expect(JSON.parse(String(answer))).toMatchObject({ head: { seq: 8 }, body: { InstId: 1001 } });

  // The server adds a socket to its push list in the same run that sends the login answer, so this
  // socket is already listed here. The text socket never logged in and gets nothing.
  const pushed = binary.next();
  server.pushItem({ Event: 100, MsgContent: "x".repeat(2000) });
  const bytes = Buffer.from((await pushed) as ArrayBuffer);
  expect(String(bytes.subarray(0, 4))).toBe("COMP");
  expect(JSON.parse(String(inflateSync(bytes.subarray(4))))).toMatchObject({
    body: { EventArray: [{ Event: 100 }] },
  });
});

test("waits for a request, holds an answer back and drops connections", async () => {
  let release: (body: Record<string, unknown>) => void = () => {};
  // The server calls this function in the same run that wakes received, so release is the real
  // resolver once the request has been awaited.
  server.answer("openim.sendmsg", () => new Promise((resolve) => (release = resolve)));
  const { socket, next } = await connect("/info?");

  const received = server.received("openim.sendmsg");
  socket.send(frame("openim.sendmsg", 9, { MsgSeq: 3 }));
  expect((await received).body).toEqual({ MsgSeq: 3 });

  const answer = next();
  release({ MsgTime: 12 });
  expect(JSON.parse(String(await answer))).toMatchObject({ body: { MsgTime: 12, ErrorCode: 0 } });

  const closed = new Promise((resolve) => socket.addEventListener("close", resolve));
  server.dropConnections();
  await closed;
});
