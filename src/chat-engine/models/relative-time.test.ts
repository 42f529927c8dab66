import { expect, test } from "vitest";

import { relativeTime } from "./relative-time.ts";

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

test.each([
  [-1, ""],
  [-0.5, "刚刚"],
  [0, "刚刚"],
  [MINUTE, " 1 分钟前"],
  [59.5 * MINUTE, " 59 分钟前"],
  [90 * MINUTE, " 1 小时前"],
  [23.5 * HOUR, " 23 小时前"],
  [6.5 * DAY, " 6 天前"],
  [34.5 * DAY, " 4 周前"],
  [35 * DAY, "2024-02-04"],
])("%i seconds ago reads %j", (age, expected) => {
  const now = new Date(2024, 2, 10, 12).getTime();
  expect(relativeTime(now / 1000 - age, now, (key) => key.split(".")[1])).toBe(expected);
});

test("without a time there is nothing to tell", () => {
  expect(relativeTime(0, Date.now(), String)).toBe("");
});
