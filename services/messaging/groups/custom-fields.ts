import { ErrorCode, type KeyValue } from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isListOf, isRecordOf, isShortText } from "../../requests/request-checks.ts";

const MAX_FIELDS = 20;

/** Fields that the app adds to groups and members by itself. */
export const isFieldList = isListOf<KeyValue>(
  isRecordOf({ Key: isId, Value: isShortText }),
  MAX_FIELDS,
);

/** From the stored text to the wire. */
export function listFields(text: string): KeyValue[] {
  return JSON.parse(text) as KeyValue[];
}

/** Changes the named fields of a stored text and keeps the others. */
export function mergeFields(text: string, changed: readonly KeyValue[] = []): string {
  const fields = new Map([...listFields(text), ...changed].map(({ Key, Value }) => [Key, Value]));
  if (fields.size > MAX_FIELDS) throw new Refusal(ErrorCode.BAD_REQUEST);
  return JSON.stringify([...fields].map(([Key, Value]) => ({ Key, Value })));
}
