/*
 * Lays out a month as rows of days for a calendar, each with the marks it is drawn by. Cells are
 * counted from the first of the month, and that distance yields both the date and the month it
 * belongs to. Picked days are compared by calendar day, so their time of day doesn't matter.
 */
import type { Dayjs } from "dayjs";

export interface DayCell {
  readonly type: "prev-month" | "normal" | "next-month";
  /** The day at local midnight. */
  readonly date: Dayjs;
  /** The day of the month. */
  readonly text: string;
  readonly isSelected: boolean;
  readonly isSelectedStart: boolean;
  readonly isSelectedEnd: boolean;
  readonly isInRange: boolean;
}

export interface PickedDays {
  readonly type: PickerType;
  readonly date?: Dayjs;
  readonly startDate?: Dayjs;
  readonly endDate?: Dayjs;
}

export type PickerType = "single" | "range";

/**
 * Six days before the first and 31 in the month make 37 cells, more than five rows hold.
 */
const ROWS = 6;
const DAYS_PER_WEEK = 7;

/** The weeks that show a month, Monday first, filled up with days of its neighbours. */
export function calendarWeeks(month: Dayjs, picked: PickedDays): DayCell[][] {
  const firstDay = month.startOf("month");
  // Sunday is 0 in dayjs: it gives (0 + 6) % 7 = 6 days before, and Monday gives 0.
  const daysBefore = (firstDay.day() + DAYS_PER_WEEK - 1) % DAYS_PER_WEEK;

  return Array.from({ length: ROWS }, (_row, row) =>
    Array.from({ length: DAYS_PER_WEEK }, (_column, column) => {
      const distance = row * DAYS_PER_WEEK + column - daysBefore;
      return dayCell(firstDay, distance, picked);
    }),
  );
}

function dayCell(firstDay: Dayjs, distance: number, picked: PickedDays): DayCell {
  const date = firstDay.add(distance, "day");
  const { type, date: single, startDate, endDate } = picked;
  const isSelectedStart = type === "range" && isSameDay(date, startDate);
  const isSelectedEnd = type === "range" && isSameDay(date, endDate);

  return {
    type: distance < 0 ? "prev-month" : distance < firstDay.daysInMonth() ? "normal" : "next-month",
    date,
    text: String(date.date()),
    isSelected: type === "single" ? isSameDay(date, single) : isSelectedStart || isSelectedEnd,
    isSelectedStart,
    isSelectedEnd,
    isInRange: isInRange(date, startDate, endDate),
  };
}

function isSameDay(date: Dayjs, other: Dayjs | undefined): boolean {
  return other !== undefined && date.isSame(other, "day");
}

/**
 * Both ends count as inside, and without both of them nothing does.
 */
function isInRange(date: Dayjs, start: Dayjs | undefined, end: Dayjs | undefined): boolean {
  if (!start || !end) return false;
  return !date.isBefore(start, "day") && !date.isAfter(end, "day");
}
