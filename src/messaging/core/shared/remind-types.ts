import { RemindType, RemindTypeNumber } from "../../protocol/index.ts";

const typesByNumber = new Map<unknown, string>(
  (Object.keys(RemindType) as (keyof typeof RemindType)[]).map((name) => [
    RemindTypeNumber[name],
    RemindType[name],
  ]),
);

/** One-to-one conversations carry their remind type as a number; an unknown one is no type at all. */
export function toRemindType(number: unknown): string {
  return typesByNumber.get(number) ?? "";
}

/** "Only mentions" has no number for writing: among two people nobody mentions anybody. */
export function toRemindTypeNumber(remindType: string): 0 | 1 | 2 | undefined {
  switch (remindType) {
    case RemindType.MSG_REMIND_ACPT_AND_NOTE:
      return RemindTypeNumber.MSG_REMIND_ACPT_AND_NOTE;
    case RemindType.MSG_REMIND_DISCARD:
      return RemindTypeNumber.MSG_REMIND_DISCARD;
    case RemindType.MSG_REMIND_ACPT_NOT_NOTE:
      return RemindTypeNumber.MSG_REMIND_ACPT_NOT_NOTE;
    default:
      return undefined;
  }
}
