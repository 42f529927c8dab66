/*
 * Drives a real client against a scripted server through a fake mini-app host, to prove that
 * sockets, storage, requests and notices go through the host's API object. The fake keeps the
 * listeners that the client registers in a shared map, and a test plays the host by calling them.
 * The host global has to stand before `runInMiniApp`, and that call before `create`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../client-hub.ts";
import { create } from "../../create-client.ts";
import { httpRequest } from "../utils/http-request.ts";
import { runInMiniApp } from "./run-in-mini-app.ts";

type Listener = (event?: object) => void;

const server = await ScriptedServer.start();
const listeners = new Map<string, Listener>();
const storage = new Map<unknown, unknown>();
/**
 * A second listener under the same name replaces the first, so the map holds the latest
 * registration.
 */
const keep = (name: string) => (listener: Listener) => void listeners.set(name, listener);

/** A host whose socket tasks are the sockets of this machine. */
const host = {
  getSystemInfoSync: () => ({ platform: "Android" }),
  getAccountInfoSync: () => ({ miniProgram: { appId: "wx1", envVersion: "release" } }),
  getStorageSync: (key: unknown) => storage.get(key) ?? "",
  setStorageSync: (key: unknown, value: string) => storage.set(key, value),
  // Answers before `request` returns. An address containing "missing" takes the `fail` path, which
  // the client turns into its network error.
  request: ({ url, success, fail }: { url: string; success: Listener; fail: () => void }) =>
    url.includes("missing") ? fail() : success({ data: `answer of ${url}` }),
  connectSocket({ url }: { url: string }) {
    const socket = new WebSocket(url);
    // Binary frames would otherwise arrive as a `Blob`, which `decodeFrame` can't pass to its
    // `TextDecoder`.
    socket.binaryType = "arraybuffer";
    return {
      send: ({ data }: { data: string }) => socket.send(data),
      close: () => socket.close(),
      onOpen: (listener: () => void) => (socket.onopen = listener),
      onMessage: (listener: () => void) => (socket.onmessage = listener),
      onClose: (listener: () => void) => (socket.onclose = listener),
      onError: (listener: () => void) => (socket.onerror = listener),
    };
  },
  onAppShow: keep("show"),
  onAppHide: keep("hide"),
  onNetworkStatusChange: keep("network"),
  offNetworkStatusChange: vi.fn(),
};

beforeEach(() => void vi.stubGlobal("pimlo", host));
afterEach(() => listeners.clear());

test("a client in a mini-app lives on what its host gives", async () => {
  vi.stubGlobal("App", () => {});
  runInMiniApp();
  const client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  await client.login({ userID: "ann", userSig: "signature" });
  expect(client.getLoginUser()).toBe("ann");

  const { store } = ChatCore;
  expect(store.get("instance")).toMatchObject({ appId: "wx1", envVersion: "release" });
  expect(store.get("activityMonitor")).toEqual({ isActive: true });
  listeners.get("hide")?.();
  listeners.get("network")?.({ isConnected: true, networkType: "wifi" });
  expect(store.get("activityMonitor")).toEqual({ isActive: false });
  expect(store.get("netWorkMonitor")).toEqual({ isNetworkOnline: true, networkType: "wifi" });

  store.setStorage("color", "blue");
  // The inner quotes show that the value is kept as JSON text and read back unparsed.
  expect(store.getStorage("color")).toBe('"blue"');
  await expect(httpRequest({ url: "there" })).resolves.toBe("answer of there");
  await expect(httpRequest({ url: "missing" })).rejects.toThrow("Network error");

  await client.destroy();
  // The stop function of `watchNetwork` must hand back the very function it registered, since a
  // listener is recognised by identity.
  expect(host.offNetworkStatusChange).toHaveBeenCalledWith(listeners.get("network"));
});

test("inside a plug-in of a mini-app nothing is known of the foreground", async () => {
  runInMiniApp();
  const client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  // For a plug-in `watchActivity` answers false and registers nothing, so the state stays unknown
  // instead of being reported as inactive.
  expect(ChatCore.store.get("activityMonitor")).toBeUndefined();
  await client.destroy();
});
