import type { TextKey } from "#texts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const WEEK_MS = 7 * DAY_MS;

/** The units from the longest to the shortest, with the ages that are told in them. */
const units: readonly { length: number; most: number; name: TextKey }[] = [
  { length: WEEK_MS, most: 4, name: "age.周前" },
  { length: DAY_MS, most: 6, name: "age.天前" },
  { length: HOUR_MS, most: 23, name: "age.小时前" },
  { length: MINUTE_MS, most: 59, name: "age.分钟前" },
];

/** How long ago something was, such as " 5 分钟前". After four weeks the date stands in its place. */
export function relativeTime(
  seconds: number,
  now: number,
  translate: (key: TextKey) => string,
): string {
  const age = now - seconds * 1000;
  // The service tells its time in whole seconds.
  if (!(seconds > 0) || age <= -1000) return "";

  for (const { length, most, name } of units) {
    const count = Math.trunc(age / length);
    if (count >= 1 && count <= most) return ` ${count} ${translate(name)}`;
  }
  return age < MINUTE_MS ? translate("time.刚刚") : dateText(new Date(seconds * 1000));
}

function dateText(date: Date): string {
  const month = String(date.getMonth() + 1).padStart(2, "0");
  const day = String(date.getDate()).padStart(2, "0");
  return `${date.getFullYear()}-${month}-${day}`;
}
