/*
 * Checks how packets are put together: the cleaned body, its checksum, the sender named in the
 * head and the shared packet number. The builders read the instance and the login from the store
 * at each call, so a test changes the sender by changing the store.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { calcBodyCRC } from "./body-checksum.ts";
import { filterProtocolDataInvalidFields } from "./body-cleaning.ts";
import {
  generateBvsSpecifiedData,
  generateProtocolData,
  generateSequence,
  generateSSOLogProtocolData,
  getCommonHead,
} from "./packet-builder.ts";

const content = { servcmd: "im_open_status.wshello", data: { isWebUniapp: 0 } } as const;

beforeEach(() => {
  ChatCore.store.reset();
  ChatCore.store.set("instance", { sdkAppId: 1600000001, instanceId: "i" });
  ChatCore.store.set("login", { userId: "ann", userSig: "signature" });
});

// In `[1, null, 2, null]` the copy gets values at 0 and 2 only. Its length is therefore 3, and the
// hole at 1 is written as null. Empty objects and empty strings count as values.
test.each([
  [{ a: 1, b: null, c: { d: null, e: undefined } }, '{"a":1,"c":{}}'],
  [[1, null, 2, null], "[1,null,2]"],
  [{ list: [{ a: null }, null, { b: 0 }], text: "" }, '{"list":[{},null,{"b":0}],"text":""}'],
])("leaves out what has no value: %j", (data, text) => {
  expect(JSON.stringify(filterProtocolDataInvalidFields(data))).toBe(text);
});

test("the checksum is that of the body's UTF-8 text, without a sign", () => {
  // The JSON text is the nine digits "123456789", the usual check input for CRC-32. Without the
  // final `>>> 0` the result would be negative.
  expect(calcBodyCRC("any.command", 123456789)).toBe(0xcbf43926);
  expect(calcBodyCRC("any.command", { text: "Grüße 😀" })).toBe(0xfd6a0862);
  expect(calcBodyCRC("imopenstat.kov_web_report_v2", {})).toBe(0);
});

test("names the user by signature until there is a session key, except for uploads and reports", () => {
  expect(generateProtocolData(content).head).toMatchObject({
    identifier: "ann",
    usersig: "signature",
    status_instid: 0,
    contenttype: "json",
    a2: undefined,
  });

  // `set` merges into the login: `userId` and `userSig` remain, and the upload below still needs
  // them.
  ChatCore.store.set("login", { a2Key: "key", tinyID: "144115", statusInstanceId: 7 });
  // The head holds the unused sender fields as undefined. Only the trip through JSON removes them,
  // as sending does.
  const { head } = JSON.parse(JSON.stringify(generateProtocolData(content)));
  expect(head).toMatchObject({ a2: "key", tinyid: "144115", status_instid: 7 });
  expect(head).not.toHaveProperty("identifier");
  expect(head).not.toHaveProperty("usersig");

  const upload = generateBvsSpecifiedData(content).head;
  expect(upload).toMatchObject({ identifier: "ann", usersig: "signature", contenttype: "json" });
  const report = generateSSOLogProtocolData(content).head;
  expect(report).toMatchObject({ identifier: "", usersig: "", contenttype: "" });
  for (const sessionless of [upload, report]) expect(sessionless.a2).toBeUndefined();
});

test("counts packets of every kind together, and starts anew behind the last number", () => {
  // Counting starts at a random number, so only the distance between packets can be checked.
  const { seq } = generateProtocolData(content).head;
  expect(generateSSOLogProtocolData(content).head.seq).toBe(seq + 1);
  expect(generateSequence()).toBe(seq + 2);
});

test("reports begin with who and where", () => {
  vi.spyOn(Date, "now").mockReturnValue(5);
  // No `tinyID` is set here, so `Number(undefined)` gives NaN, which JSON writes as null.
  expect(JSON.parse(JSON.stringify(getCommonHead()))).toEqual({
    sdk_type: 30,
    sdk_app_id: 1600000001,
    sdk_version: "1.6.18",
    tiny_id: null,
    user_id: "ann",
    platform: 1,
    instance_id: "i",
    trace_id: 5,
  });
  vi.restoreAllMocks();
});
