/*
 * Drives SocketAdapter against a scripted server over real sockets. ScriptWorker takes the place
 * of the global Worker and runs the very script that WorkerSocket builds, so commands and batches
 * of events pass through both halves of that protocol. The tests share one server, and each leaves
 * its adapter in `adapter` for the cleanup. They cover order, reopening, the choice of backend and
 * giving up early.
 */
import { resolveObjectURL } from "node:buffer";
import { setMaxListeners } from "node:events";
import { createContext, runInContext } from "node:vm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ScriptedServer } from "../../../testing/index.ts";
import { ChatCore } from "../../client-hub.ts";
import { SocketAdapter } from "./socket-adapter.ts";
import { WorkerSocket } from "./worker-socket.ts";

vi.mock("../../utils/platform.ts", async (load) => ({
  ...(await load<object>()),
  IS_WORKER_AVAILABLE: true,
}));

/** Runs the script of a worker in a world of its own, as browsers do, and copies what crosses the border. */
class ScriptWorker extends EventTarget {
  static count = 0;

  private readonly world: Promise<{ onmessage: (event: { data: unknown }) => void }>;

  constructor(url: string) {
    super();
    // WorkerSocket adds 16 message listeners to one worker, more than the 10 at which Node warns
    // of a leak.
    setMaxListeners(0, this);
    ScriptWorker.count++;
    this.world = this.start(url);
  }

  postMessage(message: unknown): void {
    const data = structuredClone(message);
    // Commands sent before the script has loaded wait for `world`, so CONNECT is not lost.
    setImmediate(() => void this.world.then((world) => world.onmessage({ data })));
  }

  /**
   * Nothing to do: the DISCONNECT posted just before still arrives and closes the socket.
   */
  terminate(): void {}

  private async start(url: string) {
    const script = await resolveObjectURL(url)!.text();
    const postMessage = (message: unknown) =>
      this.dispatchEvent(new MessageEvent("message", { data: structuredClone(message) }));
    // The script finds only these globals besides the language's own, so using anything from its
    // module would fail here. It replaces `onmessage` with its own handler.
    const world = createContext({ WebSocket, postMessage, onmessage: () => {} });
    runInContext(script, world);
    return world as { onmessage: (event: { data: unknown }) => void };
  }
}

const server = await ScriptedServer.start();
const frame = JSON.stringify({ head: { servcmd: "test.question", seq: 1 }, body: {} });
let adapter: SocketAdapter;

beforeEach(() => {
  vi.stubGlobal("Worker", ScriptWorker);
  ScriptWorker.count = 0;
  // Static, so the case in which a worker cannot be made would otherwise switch workers off for
  // later tests.
  WorkerSocket.isUsable = true;
});

afterEach(() => {
  adapter.disconnect();
  ChatCore.store.reset();
});

function connect(): Promise<unknown> {
  adapter = new SocketAdapter(`${server.address}/info?`);
  return next("connect");
}

function next(event: "connect" | "message" | "close"): Promise<unknown> {
  return new Promise((resolve) => adapter.on(event, resolve));
}

test("a worker carries frames both ways and reports the end; a send then opens a new socket", async () => {
  await connect();
  const answer = next("message");
  adapter.send(frame);
  expect(JSON.parse(String(await answer))).toMatchObject({ head: { seq: 1 } });

  const closed = next("close");
  server.dropConnections();
  // The upper-case type shows that the event came through the worker; 1006 means an end without a
  // closing handshake.
  await expect(closed).resolves.toMatchObject({
    type: "CLOSE",
    data: { code: 1006, reason: "" },
  });

  const reopened = next("connect");
  adapter.send(frame);
  await reopened;
  // The second frame only triggered the reopening and was dropped, so the server still knows just
  // the first.
  expect(server.requestsOf("test.question")).toHaveLength(1);
  expect(ScriptWorker.count).toBe(2);
});

test("a worker hands over in order what comes while the page is busy", async () => {
  await connect();
  // More than the 16 events of one batch: 50 answers need at least four, each released by a READY.
  const questions = Array.from({ length: 50 }, (_, index) => index + 1);
  const heard: number[] = [];
  const isComplete = new Promise<void>((resolve) => {
    adapter.on("message", (text) => {
      if (heard.push(JSON.parse(text).head.seq) === questions.length) resolve();
    });
  });
  for (const seq of questions) {
    adapter.send(JSON.stringify({ head: { servcmd: "test.question", seq }, body: {} }));
  }
  await isComplete;
  expect(heard).toEqual(questions);
});

test.each([
  [
    "the configuration forbids workers",
    () => {
      ChatCore.store.set("cloudConfig", new Map([["isWorkerEnabled", "0"]]));
    },
  ],
  [
    "a worker could not be made",
    () => {
      vi.stubGlobal(
        "Worker",
        class {
          constructor() {
            throw new Error("The page forbids it");
          }
        },
      );
      // The failed constructor clears `isUsable`, which makes the next adapter choose the page's
      // socket.
      expect(() => new SocketAdapter(server.address)).toThrow("forbids");
    },
  ],
])("uses the page's socket after %s", async (_case, prepare) => {
  prepare();
  await connect();
  expect(ScriptWorker.count).toBe(0);
});

test("a connection that was given up stays closed", async () => {
  const connected = vi.fn();
  // Earlier tests have connected to the same server, so only the difference counts.
  const connections = server.connectionCount;
  ChatCore.store.set("cloudConfig", new Map([["isWorkerEnabled", "0"]]));
  adapter = new SocketAdapter(`${server.address}/info?`);
  adapter.on("connect", connected);
  adapter.disconnect();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(connected).not.toHaveBeenCalled();
  expect(adapter.isConnected()).toBe(false);
  expect(server.connectionCount).toBe(connections);
});
