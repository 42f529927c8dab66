import { translate } from "./translate.ts";

const DAY_MS = 86_400_000;
const DAYS_WITH_A_NAME = 6;
const WEEKDAYS = ["日", "一", "二", "三", "四", "五", "六"] as const;

/** When a message was written, in the reader's own time: the clock today, a day before it otherwise. */
export function formatMessageTime(milliseconds: number): string {
  const time = new Date(milliseconds);
  const clock = [time.getHours(), time.getMinutes()]
    .map((number) => String(number).padStart(2, "0"))
    .join(":");

  const today = new Date();
  // Where summer time begins or ends, a day is an hour shorter or longer.
  const daysAgo = Math.round((startOfDay(today) - startOfDay(time)) / DAY_MS);
  if (daysAgo <= 0) return clock;
  if (daysAgo === 1) return `${translate("time.昨天")} ${clock}`;
  if (daysAgo <= DAYS_WITH_A_NAME) {
    return `${translate(`time.星期${WEEKDAYS[time.getDay()]}`)} ${clock}`;
  }
  const date = `${time.getMonth() + 1}/${time.getDate()}`;
  const isThisYear = time.getFullYear() === today.getFullYear();
  return isThisYear ? `${date} ${clock}` : `${time.getFullYear()}/${date} ${clock}`;
}

function startOfDay(time: Date): number {
  return new Date(time).setHours(0, 0, 0, 0);
}
