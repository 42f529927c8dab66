import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../../client-hub.ts";
import { InnerEvent } from "../../events/event-names.ts";
import type { PluginCore } from "../../plugin-services.ts";
import { SystemStateMonitor } from "./system-state-monitor.ts";

const { store, notificationCenter } = ChatCore;
let news: unknown[];

beforeEach(() => {
  news = [];
  // Both kinds of event go into one list, so the expectations also check their order.
  for (const event of ["networkStatusChange", "activityStatusChange"]) {
    notificationCenter.subscribeInnerEvent(event, (state) => news.push(state));
  }
});

afterEach(() => {
  notificationCenter.rest();
  store.reset();
});

function install(utils: object): void {
  // The real store and notification centre stay in use; only the platform flags and the host come
  // from the test.
  SystemStateMonitor.install({ ...ChatCore, InnerEvent, utils } as unknown as PluginCore);
}

test("watches the page until the client is destroyed", () => {
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
  const browserWindow = new EventTarget();
  const device = { onLine: true };
  vi.stubGlobal("document", page);
  vi.stubGlobal("window", browserWindow);
  vi.stubGlobal("navigator", device);
  // Fires both sources in a fixed order, visibility first, and picks the network event that fits
  // the device's state.
  const change = () => {
    page.dispatchEvent(new Event("visibilitychange"));
    browserWindow.dispatchEvent(new Event(device.onLine ? "online" : "offline"));
  };

  install({});
  expect(store.get("activityMonitor")).toEqual({ isActive: true });
  // Only the network announces itself on installation; the activity record is set silently.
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
  // Still three: one from the installation and two from the first change. The change after
  // destruction reached nobody.
  expect(news).toHaveLength(3);
});

test("watches the host of a mini-app", () => {
  type Listener = (state?: object) => void;
  // Keeps the handlers that the monitors give to the host, so that the test can call them as the
  // host would.
  const listeners = new Map<string, Listener>();
  const keep = (name: string) => (listener: Listener) => listeners.set(name, listener);
  const host = {
    onAppShow: keep("show"),
    onAppHide: keep("hide"),
    onNetworkStatusChange: keep("network"),
    offNetworkStatusChange: vi.fn(),
  };
  install({ IN_MINI_APP: true, MINI_APP_NAMESPACE: host });
  // In a mini-app nothing is announced before the host's first notice.
  expect(news).toEqual([]);

  listeners.get("hide")?.();
  listeners.get("show")?.();
  listeners.get("network")?.({ isConnected: true, networkType: "wifi" });
  expect(news).toEqual([
    { isActive: false },
    { isActive: true },
    { isNetworkOnline: true, networkType: "wifi" },
  ]);

  notificationCenter.emitInnerEvent("destroy");
  // Checks for the very function that was registered, since another one with the same code would
  // not match it.
  expect(host.offNetworkStatusChange).toHaveBeenCalledWith(listeners.get("network"));
});

test("knows nothing of the foreground inside a plug-in of a mini-app", () => {
  // The activity monitor is never started here, so its record is missing altogether and not merely
  // inactive.
  install({ IN_PIMLO_MINI_PLUGIN: true });
  expect(store.get("activityMonitor")).toBeUndefined();
});
