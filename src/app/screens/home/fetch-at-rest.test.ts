/*
 * Checks when, in which order and how often fetchAtRest asks for its parts. The clock is fake, and
 * navigator and fetch are stubs: unless a test says otherwise, nobody saves data and every request
 * is answered. The tests don't await fetchAtRest, since it goes on only when they move the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { fetchAtRest } from "./fetch-at-rest.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", {});
  vi.stubGlobal("location", { pathname: "/" });
  vi.stubGlobal("fetch", async () => new Response());
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the parts come in their order once the page is at rest, also when the network was gone, and one that is lost for good keeps none of the others away", async () => {
  const asked: string[] = [];
  const menu = vi.fn(async () => asked.push("menu"));
  // Only the first try fails; the second, after the pause of 10 s, notes "menu".
  menu.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const lost = vi.fn().mockRejectedValue(new TypeError("Failed to fetch"));
  void fetchAtRest([menu, lost, async () => asked.push("search")]);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(menu).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(menu).toHaveBeenCalledOnce();

  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toEqual(["menu", "search"]);
  // One try and one repetition, then the loop goes on to "search".
  expect(lost).toHaveBeenCalledTimes(2);
});

test("the parts come also while the browser finds the page busy", async () => {
  // This browser is never idle and calls back only when a timeout is given: 5000 ms of quiet and
  // 500 ms more come to 5500, within the 7000 below.
  vi.stubGlobal("requestIdleCallback", (run: () => void, options?: IdleRequestOptions) => {
    if (options?.timeout) setTimeout(run, options.timeout);
  });
  const part = vi.fn();
  void fetchAtRest([part]);
  await vi.advanceTimersByTimeAsync(7_000);
  expect(part).toHaveBeenCalledOnce();
});

test("whoever saves data gets nothing ahead", async () => {
  vi.stubGlobal("navigator", { connection: { saveData: true } });
  const part = vi.fn();
  void fetchAtRest([part]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(part).not.toHaveBeenCalled();
});
