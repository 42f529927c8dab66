import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { fetchAtRest } from "./fetch-at-rest.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the parts come in their order once the page is at rest, also when the network was gone", async () => {
  const asked: string[] = [];
  const menu = vi.fn(async () => asked.push("menu"));
  menu.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  void fetchAtRest([menu, async () => asked.push("search")]);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(menu).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(menu).toHaveBeenCalledOnce();

  await vi.advanceTimersByTimeAsync(20_000);
  expect(asked).toEqual(["menu", "search"]);
});

test("whoever saves data gets nothing ahead", async () => {
  vi.stubGlobal("navigator", { connection: { saveData: true } });
  const part = vi.fn();
  void fetchAtRest([part]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(part).not.toHaveBeenCalled();
});
