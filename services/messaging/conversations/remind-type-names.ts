import { RemindType, RemindTypeNumber } from "#messaging/protocol";

const NAMES = Object.keys(RemindType) as (keyof typeof RemindType)[];

/** Group commands write remind types as texts, all others as numbers. */
export function remindTypeName(remindType: RemindTypeNumber): RemindType {
  return RemindType[NAMES.find((name) => RemindTypeNumber[name] === remindType)!];
}

export function remindTypeNumber(remindType: RemindType): RemindTypeNumber {
  return RemindTypeNumber[NAMES.find((name) => RemindType[name] === remindType)!];
}
