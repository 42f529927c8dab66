import dayjs, { type Dayjs } from "dayjs";

/** A birthday is stored as one number whose eight digits are year, month and day; 0 stands for none. */
export function toDate(birthday: number | undefined): Dayjs | undefined {
  const [, year, month, day] = /^(\d{4})(\d{2})(\d{2})$/.exec(String(birthday)) ?? [];
  const date = dayjs(`${year}-${month}-${day}`);
  return date.isValid() ? date : undefined;
}

export function toBirthday(date: Dayjs): number {
  return Number(date.format("YYYYMMDD"));
}

export function showBirthday(birthday: number | undefined): string {
  return toDate(birthday)?.format("YYYY/MM/DD") ?? "";
}
