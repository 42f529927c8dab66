/*
 * Wraps payloads as custom messages and checks which kind of record they are told to be. A call
 * must also give its media type, and each sample is tried once more as a text message, where the
 * same payload must count for nothing.
 */
import { expect, test } from "vitest";

import { callTypeOf, recordKindOf } from "./record-kinds.ts";

const custom = (data: object) => ({
  type: "KOVCustomElem",
  payload: { data: JSON.stringify(data) },
});
/**
 * A call's fields are JSON within the JSON of the message, so they are encoded twice.
 */
const call = (fields: object) => JSON.stringify({ businessID: "av_call", ...fields });

test.each([
  ["a call", { businessID: 1, data: call({ call_type: 2 }) }, "call", 2],
  ["a call of unknown type", { businessID: 1, data: call({ call_type: "2" }) }, "call", 0],
  [
    "an invitation to something else",
    { businessID: 1, data: '{"businessID":"poll"}' },
    undefined,
    0,
  ],
  ["a number in words", { businessID: "1", data: call({}) }, undefined, 0],
  ["a group's room", { businessID: "group_room_message" }, "room", 0],
  ["a room's invitation", { businessID: "ROOM_INVITE_ACTION" }, "invitation", 0],
])("%s is told from what people write", (_name, data, kind, callType) => {
  expect(recordKindOf(custom(data))).toBe(kind);
  if (kind === "call") expect(callTypeOf(custom(data))).toBe(callType);
  expect(recordKindOf({ ...custom(data), type: "KOVTextElem" })).toBeUndefined();
});
