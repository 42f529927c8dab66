/*
 * Takes both socket classes through one life with a mocked host: open, bind, receive, send, unbind
 * and disconnect. Each case gives the message as its host would deliver it, and the handler has to
 * hear the same `{ data: "frame" }` from both.
 */
import { expect, test, vi } from "vitest";

import { AlipaySocket } from "./alipay-socket.ts";
import type { MiniAppHost } from "./host-api.ts";
import { MiniAppSocket } from "./mini-app-socket.ts";

const connectSocket = vi.fn();
const host = { connectSocket } as Partial<MiniAppHost> as MiniAppHost;

test.each([
  { Socket: MiniAppSocket, message: { data: "frame" }, options: { fail: expect.any(Function) } },
  { Socket: AlipaySocket, message: { data: { data: "frame" } }, options: { multiple: true } },
])("$Socket.name speaks through its host's socket task", ({ Socket, message, options }) => {
  const task = {
    onOpen: vi.fn(),
    onMessage: vi.fn(),
    onClose: vi.fn(),
    onError: vi.fn(),
    send: vi.fn(),
    close: vi.fn(),
  };
  connectSocket.mockReturnValue(task);
  const handlers = {
    onOpen: vi.fn(),
    onMessage: vi.fn(),
    onClose: vi.fn(),
    onError: vi.fn(),
    onSendFail: vi.fn(),
  };

  const socket = new Socket(host, handlers.onError);
  socket.open("ws://ws.host/info?");
  socket.bind(handlers);
  expect(connectSocket).toHaveBeenCalledWith(
    expect.objectContaining({ url: "ws://ws.host/info?", ...options }),
  );

  // The last registered listener is the one in force, as on a host that replaces listeners.
  task.onMessage.mock.lastCall![0](message);
  expect(handlers.onMessage).toHaveBeenCalledWith({ data: "frame" });
  socket.send("question");
  expect(task.send).toHaveBeenCalledWith({ data: "question", fail: handlers.onSendFail });

  socket.unbind();
  socket.disconnect();
  // After `unbind` the last listener is an empty one, so the count below stays at 1.
  task.onMessage.mock.lastCall![0](message);
  expect(handlers.onMessage).toHaveBeenCalledTimes(1);
  expect(task.close).toHaveBeenCalled();
});
