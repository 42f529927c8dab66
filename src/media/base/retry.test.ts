import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { autoRetry, cancelRetryOnCall } from "./auto-retry.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

class Phone {
  readonly attempts: string[] = [];
  readonly onRetryFailed = vi.fn();

  readonly call = autoRetry("call", (number: string) => this.dial(number), {
    settings: { retries: 2, timeout: 1000 },
    onRetryFailed: this.onRetryFailed,
  });

  readonly hangUp = cancelRetryOnCall((_number: string) => {}, { fnName: "call" });

  private dial(number: string): Promise<string> {
    this.attempts.push(number);
    if (number === "free" && this.attempts.length > 1) return Promise.resolve("hello");
    return Promise.reject(new Error(`${number} is engaged`));
  }
}

test("a failing call is repeated after each pause, until it succeeds or its attempts are used up", async () => {
  const phone = new Phone();
  const answer = phone.call("free");
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer).toBe("hello");
  expect(phone.attempts).toHaveLength(2);

  const engaged = expect(phone.call("busy")).rejects.toThrow("busy is engaged");
  await vi.advanceTimersByTimeAsync(2000);
  await engaged;
  expect(phone.attempts).toHaveLength(5);
  expect(phone.onRetryFailed).toHaveBeenCalledOnce();
});

test("ending the retries of one call leaves other calls and other objects alone", async () => {
  const [phone, otherPhone] = [new Phone(), new Phone()];
  const ends = Promise.allSettled([phone.call("a"), phone.call("b"), otherPhone.call("a")]);
  await vi.advanceTimersByTimeAsync(1000);
  phone.hangUp("a");
  await vi.advanceTimersByTimeAsync(5000);
  await ends;
  expect(phone.attempts).toEqual(["a", "b", "a", "b", "b"]);
  expect(otherPhone.attempts).toEqual(["a", "a", "a"]);
});
