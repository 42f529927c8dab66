/*
 * Checks the weeks laid out for a month, and which months the calendars open at and may step to.
 * Today is passed in as a fixed date, so the results don't depend on when the tests run.
 */
import dayjs from "dayjs";
import { expect, test } from "vitest";

import { calendarWeeks } from "./calendar-days.ts";
import { monthAfterStep, offeredSteps, openingMonth } from "./panel-month.ts";

const range = { type: "range" } as const;

// Each row gives the month, the cells before its first day and its number of days.
test.each([
  ["2027-02-01, a Monday", "2027-02", 0, 28],
  ["2026-11-01, a Sunday", "2026-11", 6, 30],
  ["2024-02-01, in a leap year", "2024-02", 3, 29],
])("the weeks around %s", (_name, month, daysBefore, daysInMonth) => {
  const cells = calendarWeeks(dayjs(month), range).flat();

  expect(cells).toHaveLength(42);
  expect(cells[0].date.day()).toBe(1);
  expect(cells.filter(({ type }) => type === "prev-month")).toHaveLength(daysBefore);
  expect(cells.filter(({ type }) => type === "normal")).toHaveLength(daysInMonth);
  expect(cells[daysBefore].text).toBe("1");
});

test("a range marks its ends and what lies between", () => {
  // The end late on the 5th still marks that day alone, since whole days are compared.
  const picked = { ...range, startDate: dayjs("2027-02-03"), endDate: dayjs("2027-02-05T23:59") };
  const days = calendarWeeks(dayjs("2027-02"), picked).flat();

  expect(days.filter(({ isInRange }) => isInRange).map(({ text }) => text)).toEqual([
    "3",
    "4",
    "5",
  ]);
  expect(days.filter(({ isSelected }) => isSelected).map(({ text }) => text)).toEqual(["3", "5"]);
});

test("a lone calendar can always come back to the current month, and never passes it", () => {
  const today = dayjs("2027-03-15");
  const nextMonthOffered = (month: string) =>
    offeredSteps("left", dayjs(month), undefined, today).nextMonth;

  expect(nextMonthOffered("2027-02")).toBe(true);
  expect(nextMonthOffered("2027-03")).toBe(false);
  // A step from August, which lies after today, lands on March, month 2 when counted from zero.
  expect(monthAfterStep(dayjs("2027-08"), true, today).month()).toBe(2);
});

test("two calendars side by side open next to each other and never meet", () => {
  const today = dayjs("2027-03-15");
  const left = openingMonth("left", range, today);
  const right = openingMonth("right", range, today);

  // The left one opens at today's month, March, and the right one at April.
  expect([left.month(), right.month()]).toEqual([2, 3]);
  expect(offeredSteps("left", left, right, today).nextMonth).toBe(false);
  expect(offeredSteps("right", right, left, today).previousMonth).toBe(false);
  // With the left one back in February, March is free between them.
  expect(offeredSteps("left", left.subtract(1, "month"), right, today).nextMonth).toBe(true);
});
