/*
 * Installs the monitor over stubbed page, window and navigator objects and checks what it stores
 * and announces. Both kinds of inner event go into one list, so their order is checked too.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { InnerEvent } from "../events/event-names.ts";
import type { PluginCore } from "../plugin-services.ts";
import { SystemStateMonitor } from "./system-state-monitor.ts";

const { store, notificationCenter } = ChatCore;
let news: unknown[];

beforeEach(() => {
  news = [];
  for (const event of ["networkStatusChange", "activityStatusChange"] as const) {
    notificationCenter.subscribeInnerEvent(event, (state) => news.push(state));
  }
});

afterEach(() => {
  notificationCenter.rest();
  store.reset();
});

test("watches the page until the client is destroyed", () => {
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
  const browserWindow = new EventTarget();
  const device = { onLine: true };
  vi.stubGlobal("document", page);
  vi.stubGlobal("window", browserWindow);
  // The stubs have to stand before `install`, which takes the window and navigator from
  // `globalThis`. `onLine` is read again at each event, so changing `device` later is enough.
  vi.stubGlobal("navigator", device);
  const change = () => {
    page.dispatchEvent(new Event("visibilitychange"));
    browserWindow.dispatchEvent(new Event(device.onLine ? "online" : "offline"));
  };

  SystemStateMonitor.install({ ...ChatCore, InnerEvent } as PluginCore);
  expect(store.get("activityMonitor")).toEqual({ isActive: true });
  // Only the network is announced during installation; the starting activity is just stored.
  expect(news).toEqual([{ isNetworkOnline: true, networkType: "online" }]);

  page.visibilityState = "hidden";
  device.onLine = false;
  change();
  expect(news.slice(1)).toEqual([
    { isActive: false },
    { isNetworkOnline: false, networkType: "none" },
  ]);
  expect(store.get("activityMonitor")).toEqual({ isActive: false });
  expect(store.get("netWorkMonitor")).toEqual({ isNetworkOnline: false, networkType: "none" });

  notificationCenter.emitInnerEvent("destroy");
  change();
  // One event from the start and two from the first change. A listener left behind would add a
  // fourth.
  expect(news).toHaveLength(3);
});
