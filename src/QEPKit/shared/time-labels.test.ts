import { beforeEach, expect, test, vi } from "vitest";

import { formatMessageTime } from "./time-labels.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 4, 14, 15, 30) });
  return () => vi.useRealTimers();
});

test.each([
  [new Date(2026, 4, 14, 8, 5), "08:05"],
  [new Date(2026, 4, 14, 15, 31), "15:31"],
  [new Date(2026, 4, 13, 23, 59), "昨天 23:59"],
  [new Date(2026, 4, 13, 0, 0), "昨天 00:00"],
  [new Date(2026, 4, 11, 9, 0), "星期一 09:00"],
  [new Date(2026, 4, 7, 9, 0), "5/7 09:00"],
  [new Date(2025, 2, 2, 9, 0), "2025/3/2 09:00"],
])("%s reads %s", (time, text) => {
  expect(formatMessageTime(time.getTime())).toBe(text);
});
