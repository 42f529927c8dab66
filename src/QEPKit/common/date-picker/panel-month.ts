import dayjs, { type Dayjs } from "dayjs";
import type { PickedDays } from "./calendar-days.ts";

/** Which of two panels that stand side by side; none for any other. */
export type PanelSide = "left" | "right" | "";

/** The month that a panel shows when the calendar opens. */
export function openingMonth(side: PanelSide, picked: PickedDays, today = dayjs()): Dayjs {
  const { type, date, startDate, endDate } = picked;
  if (type === "single") return date?.isValid() ? date : today;
  if (side === "left") return startDate ?? today;
  if (side !== "right") return today;

  const leftMonth = startDate ?? today;
  return endDate?.isAfter(leftMonth, "month") ? endDate : leftMonth.add(1, "month");
}

export interface PanelSteps {
  readonly previousYear: boolean;
  readonly previousMonth: boolean;
  readonly nextMonth: boolean;
  readonly nextYear: boolean;
}

/** The steps that a panel offers: two panels never meet, and a lone one never passes the current month. */
export function offeredSteps(
  side: PanelSide,
  month: Dayjs,
  otherMonth: Dayjs | undefined,
  today = dayjs(),
): PanelSteps {
  const isRight = side === "right";
  const other = otherMonth ?? today;
  // A lone panel may reach the current month itself, one of two must stay a month away from the other.
  const gap = otherMonth ? 1 : 0;
  return {
    previousYear: !isRight || month.year() > other.year() + 1,
    previousMonth: !isRight || month.isAfter(other.add(1, "month"), "month"),
    nextMonth: isRight || month.isBefore(other.subtract(gap, "month"), "month"),
    nextYear: isRight || month.year() < other.year() - gap,
  };
}

/** A step of a year may lead a lone panel past the current month: it stops there. */
export function monthAfterStep(month: Dayjs, isAlone: boolean, today = dayjs()): Dayjs {
  return isAlone && month.isAfter(today, "month") ? today : month;
}
