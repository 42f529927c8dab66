/*
 * Checks how an inner `CoreRtcError` words itself and how `RtcError.convertFrom` turns thrown
 * values into public errors. The inner error is tested alone first; the table then sends one error
 * per row through the conversion and compares codes, text and origin.
 */
import { expect, test } from "vitest";

import { CoreRtcError } from "./core-rtc-error.ts";
import { CoreErrorCode } from "./error-codes.ts";
import { RtcError } from "./public-error.ts";

test("an inner error ends with its code once, and shows its bare cause as text", () => {
  const error = new CoreRtcError({ code: 16463, extraCode: 8, message: "video track ended" });
  expect(error.message).toBe("video track ended <VIDEO_MANAGER_ERROR 0x404f>");
  expect(String(error)).toBe("video track ended");
  // The message passed in already ends with its code, 16463 being 0x404f, so a second wrapping
  // must not append it again.
  expect(new CoreRtcError({ code: 16463, message: error.message }).message).toBe(error.message);
});

const { INITIALIZE_FAILED, JOIN_ROOM_FAILED, API_CALL_ABORTED, API_CALL_TIMEOUT } = CoreErrorCode;

// A row holds the thrown value, the public method, the expected fields and the exact text. The
// server's 70120 comes through as `extraCode` without choosing the text.
test.each([
  [
    new CoreRtcError({
      code: INITIALIZE_FAILED,
      name: "NotAllowedError",
      message: "Permission denied",
    }),
    "startLocalAudio",
    { name: "DEVICE_ERROR", code: 5300, extraCode: 5302 },
    "NotAllowedError, you have disabled microphone access, please allow the current application to use the microphone, error: Permission denied. thrown from startLocalAudio()",
  ],
  [
    new CoreRtcError({ code: JOIN_ROOM_FAILED, extraCode: 70120, message: "full" }),
    "enterRoom",
    { name: "SERVER_ERROR", code: 5400, extraCode: 70120 },
    "'enterRoom' got server error: full, please check the SDK documentation.",
  ],
  [
    new CoreRtcError({ code: API_CALL_ABORTED }),
    "startLocalVideo",
    { code: 5998, extraCode: undefined },
    "'startLocalVideo' abort",
  ],
  [
    new CoreRtcError({ code: API_CALL_TIMEOUT, message: "late" }),
    "enterRoom",
    { code: 5500, extraCode: undefined },
    "'enterRoom' failed, reason: late",
  ],
  [
    new TypeError("oops"),
    "exitRoom",
    { code: 5999 },
    "'exitRoom' throw unknown exception, error: TypeError: oops.",
  ],
])("callers see %s of %s with a public code and text", (error, method, codes, message) => {
  const converted = RtcError.convertFrom(error, method);
  expect(converted).toMatchObject({ ...codes, functionName: method, originError: error });
  expect(converted.message).toBe(message);
  // Converting twice gives the same object, so nested public methods can each convert.
  expect(RtcError.convertFrom(converted)).toBe(converted);
});
