/*
 * Checks how PasswordLimits slows down repeated log-ins and bounds the work under way. Each test
 * gets fresh limits and a fake clock, which also drives the performance.now that pauses are
 * measured by. The logIn helper turns refusals into status numbers, so 401 means that the password
 * was checked and 429 that it was not.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AccountRefusal } from "./account-refusal.ts";
import { PasswordLimits } from "./password-limits.ts";

let limits: PasswordLimits;
beforeEach(() => {
  vi.useFakeTimers();
  limits = new PasswordLimits();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Answers how the service does. */
async function logIn(address: string, name: string, isRight = false): Promise<number> {
  const check = () =>
    isRight ? Promise.resolve(200) : Promise.reject(new AccountRefusal(401, "用户名或密码错误"));
  return limits.logIn(address, name, check).catch((refusal: AccountRefusal) => refusal.status);
}

it("makes a name wait after ten failures, a minute at most, for whoever guesses alone", async () => {
  // The tenth failure still answers 401 but starts the first pause, of one second. " anna" then
  // meets it, as names are trimmed and lowercased.
  for (let times = 0; times < 10; times++) expect(await logIn("1.1.1.1", "Anna")).toBe(401);
  expect(await logIn("1.1.1.1", " anna", true)).toBe(429);
  expect(await logIn("2.2.2.2", "anna", true)).toBe(200);
  expect(await logIn("1.1.1.1", "ben", true)).toBe(200);

  let guesses = 0;
  for (let seconds = 0; seconds < 3600; seconds++) {
    vi.advanceTimersByTime(1000);
    if ((await logIn("1.1.1.1", "anna")) === 401) guesses++;
  }
  // Pauses double from 1 to 32 seconds and then stay at 60. Guesses pass at seconds 1, 3, 7, 15,
  // 31 and 63, then once a minute: 64 in the hour.
  expect(guesses).toBeLessThan(70);

  vi.advanceTimersByTime(60_000);
  expect(await logIn("1.1.1.1", "anna", true)).toBe(200);
  // The success before has deleted the count, so this failure is a first one and no pause is met.
  expect(await logIn("1.1.1.1", "anna")).toBe(401);
});

it.each([
  ["2001:db8:1:2::1", "2001:db8:1:2:3:4:5:6", "2001:db8:1:3::1"],
  ["2001:db8::1", "2001:db8::ffff", "2001:db8:0:1::1"],
  ["::ffff:1.1.1.1", "::ffff:1.1.1.1", "::ffff:2.2.2.2"],
])("takes %s and %s for one line, and %s for another", async (address, same, other) => {
  // The first four groups make the line: "2001:db8::1" becomes 2001:db8:0:0. Addresses with a dot
  // are compared whole.
  for (let times = 0; times < 10; times++) await logIn(address, "anna");
  expect(await logIn(same, "anna", true)).toBe(429);
  expect(await logIn(other, "anna", true)).toBe(200);
});

it("lets one address have few passwords checked at a time, and others in meanwhile", async () => {
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  const crowd = Array.from({ length: 2000 }, () =>
    limits
      .work("1.1.1.1", () => released)
      .then(
        () => "done",
        () => "refused",
      ),
  );
  expect(await limits.work("2.2.2.2", async () => "done")).toBe("done");

  release();
  const outcomes = await Promise.all(crowd);
  expect(outcomes.filter((outcome) => outcome === "done")).toHaveLength(20);
  expect(await limits.work("1.1.1.1", async () => "done")).toBe("done");
});
