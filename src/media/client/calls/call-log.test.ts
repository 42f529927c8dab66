/*
 * Checks the two promises of the call log: argument text leaves out secrets and long picture data
 * but keeps harmless fields, and a failed call ends in a public error, whether the method throws
 * at once or its promise rejects later.
 */
import { expect, test, vi } from "vitest";

import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { apiCallLog, describeArguments } from "./call-log.ts";

test("a line of the log holds no secret and no picture", () => {
  const line = describeArguments([
    {
      userId: "anna",
      userSig: "eJw1…",
      privateMapKey: "door key",
      proxy: { turnServer: [{ url: "relay.example", credential: "open sesame" }] },
      mute: `data:image/png;base64,${"A".repeat(100_000)}`,
      onEnd: () => {},
    },
  ]);
  expect(line).toContain("anna");
  expect(line).toContain("relay.example");
  expect(line).not.toMatch(/eJw1|door key|open sesame|AAAA/);
});

test("what fails becomes a public error, whether at once or later", async () => {
  const _log = { info: vi.fn(), error: vi.fn() };
  const cause = new CoreRtcError({ code: CoreErrorCode.SERVER_TIMEOUT, extraCode: 7 });
  const fail = apiCallLog<{ _log: typeof _log }, []>()("enter", () => {
    throw cause;
  });
  const failLater = apiCallLog<{ _log: typeof _log }, []>()("enter", () => Promise.reject(cause));

  // The extra code 7 is carried over unchanged, while the cause itself stays reachable as
  // originError.
  const publicError = { code: 5400, extraCode: 7, functionName: "enter", originError: cause };
  expect(() => fail.call({ _log })).toThrow(expect.objectContaining(publicError));
  await expect(failLater.call({ _log })).rejects.toMatchObject(publicError);
  // One line for each of the two failures, so neither path logs twice.
  expect(_log.error).toHaveBeenCalledTimes(2);
});
