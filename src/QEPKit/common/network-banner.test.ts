// @vitest-environment happy-dom
import { createApp } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { QEPStore } from "#chat-engine";

import { provideAppServices } from "../shared/app-services.ts";
import NetworkBanner from "./NetworkBanner.vue";

/**
 * One mock serves the whole file and nothing clears its calls, so the check that it was not called
 * holds only while earlier tests leave it alone.
 */
const ensureImReady = vi.fn<() => Promise<void>>();
let unmount: () => void;

beforeEach(() => {
  // The clock is faked before the banner is mounted, so the timers that it starts obey the test
  // from the beginning.
  vi.useFakeTimers();
  provideAppServices({ ensureImReady } as never);
  open();
});
afterEach(() => {
  unmount();
  document.body.replaceChildren();
  vi.useRealTimers();
});

function open(): void {
  QEPStore.getInstance().update("conversation", "isListKnown", true);
  const app = createApp(NetworkBanner);
  app.mount(document.body.appendChild(document.createElement("main")));
  unmount = () => app.unmount();
}

/**
 * The async form of advancing also lets promises run, so Vue has drawn the change before the page
 * is read, even with a wait of 0.
 */
async function changeNetwork(state: string, wait: number): Promise<boolean> {
  QEPStore.getInstance().update("user", "netStateChange", state);
  await vi.advanceTimersByTimeAsync(wait);
  return isBannerShown();
}

function isBannerShown(): boolean {
  return document.body.textContent.includes("网络异常");
}

test("only a break that lasts is told, until the connection is back", async () => {
  expect(await changeNetwork("disconnected", 2400)).toBe(false);
  // Waiting 5000 ms here shows that the first break left no timer behind that would still bring up
  // the banner.
  expect(await changeNetwork("connected", 5000)).toBe(false);
  expect(await changeNetwork("disconnected", 2600)).toBe(true);
  expect(await changeNetwork("connected", 0)).toBe(false);
});

test("a screen that is opened in such a break tells it at once", async () => {
  await changeNetwork("disconnected", 2600);
  unmount();
  // No time passes between mounting and reading, so the new banner must know the break from its
  // first drawing. This also replaces `unmount`, which `afterEach` will call.
  open();
  expect(isBannerShown()).toBe(true);
  // The store outlives the test, so the connection is put back for the next one.
  await changeNetwork("connected", 0);
});

test("a device that is online again reconnects once, and the banner goes when that worked", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await changeNetwork("disconnected", 2600);

  ensureImReady.mockRejectedValueOnce(new Error("no answer")).mockResolvedValue();
  window.dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(100);
  window.dispatchEvent(new Event("online"));
  // The second event came at 100 ms and started the wait of 200 ms anew: at 299 ms nothing has
  // been called, at 300 ms one call covers both events.
  await vi.advanceTimersByTimeAsync(199);
  expect(ensureImReady).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(ensureImReady).toHaveBeenCalledTimes(1);
  expect(isBannerShown()).toBe(true);

  window.dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(200);
  // The store still says "disconnected", so it is the successful call alone that takes the banner
  // away.
  expect(isBannerShown()).toBe(false);
});
