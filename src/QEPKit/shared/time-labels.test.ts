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

test("days are counted by the calendar where summer time begins and ends", () => {
  const zone = process.env.TZ;
  process.env.TZ = "Europe/Berlin";
  try {
    vi.setSystemTime(new Date(2026, 2, 30, 9));
    expect(formatMessageTime(new Date(2026, 2, 28, 23, 30).getTime())).toBe("星期六 23:30");
    expect(formatMessageTime(new Date(2026, 2, 29, 0, 30).getTime())).toBe("昨天 00:30");
    vi.setSystemTime(new Date(2026, 9, 26, 9));
    expect(formatMessageTime(new Date(2026, 9, 25, 0, 30).getTime())).toBe("昨天 00:30");
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});
