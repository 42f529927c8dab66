import { isRecord } from "#common";
import type { Flag } from "#messaging/protocol";

/** Tells whether a value that came from outside is what a handler expects. */
export type Check<Value> = (value: unknown) => value is Value;

/** User and group IDs, tags and other short texts that end up in the database's keys. */
const MAX_ID_LENGTH = 512;

/** Names, greetings and other texts that people get to read in lists. */
const MAX_SHORT_TEXT_LENGTH = 1024;

/** A NUL or half a character: the database would give the text back changed. */
const UNSTORABLE = /[\0\p{Surrogate}]/u;

export function isText(value: unknown): value is string {
  return typeof value === "string" && !UNSTORABLE.test(value);
}

export function isShortText(value: unknown): value is string {
  return isText(value) && value.length <= MAX_SHORT_TEXT_LENGTH;
}

export function isId(value: unknown): value is string {
  return isText(value) && value !== "" && value.length <= MAX_ID_LENGTH;
}

/** Custom fields of people, groups and notes hold one of these. */
export function isShortValue(value: unknown): value is string | number {
  return isShortText(value) || (typeof value === "number" && Number.isFinite(value));
}

export function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/** For content that is passed on as it came. */
export function isAnything(_value: unknown): _value is unknown {
  return true;
}

export function isOneOf<Value extends string | number>(...values: readonly Value[]): Check<Value> {
  return (value): value is Value => values.includes(value as Value);
}

export const isFlag = isOneOf<Flag>(0, 1);

/** The client leaves out empty fields. */
export function isOptional<Value>(check: Check<Value>): Check<Value | undefined> {
  return (value): value is Value | undefined => value === undefined || check(value);
}

export function isListOf<Item>(check: Check<Item>, maxLength = 1000): Check<Item[]> {
  return (value): value is Item[] =>
    Array.isArray(value) && value.length <= maxLength && value.every(check);
}

/** Checks the named fields; others are let through and ignored by the handlers. */
export function isRecordOf<Item>(checks: {
  [Field in keyof Item]: Check<Item[Field]>;
}): Check<Item> {
  const fields = Object.entries(checks) as [string, Check<unknown>][];
  return (value): value is Item =>
    isRecord(value) && fields.every(([field, check]) => check(ownValue(value, field)));
}

/** Never answers what a record inherits, such as "constructor". */
export function ownValue(record: Record<string, unknown>, field: string): unknown {
  return Object.hasOwn(record, field) ? record[field] : undefined;
}
