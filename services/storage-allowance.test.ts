/*
 * Checks the hourly limit of StorageAllowance by a fake clock.
 */
import { afterEach, expect, it, vi } from "vitest";
import { StorageAllowance } from "./storage-allowance.ts";

afterEach(() => {
  vi.useRealTimers();
});

it("bounds what each account stores within an hour, and refuses what doesn't fit alone", () => {
  vi.useFakeTimers();
  const allowance = new StorageAllowance(100);
  expect(allowance.take("anna", 90)).toBe(true);
  // 90 + 11 is over 100, and a refused amount isn't counted, so 10 still fit afterwards.
  expect(allowance.take("anna", 11)).toBe(false);
  expect(allowance.take("anna", 10)).toBe(true);
  expect(allowance.take("anna", 1)).toBe(false);
  expect(allowance.take("ben", 100)).toBe(true);

  vi.advanceTimersByTime(60 * 60 * 1000);
  expect(allowance.take("anna", 100)).toBe(true);
});
