/*
 * Follows the one expiry timer that all answers of a client share, by moving a fake clock.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { packetFrame } from "./frame.ts";
import { RecentAnswers } from "./recent-answers.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("keeps answers for two minutes after the last one was given or asked for again", () => {
  const answers = new RecentAnswers();
  const find = () => answers.find("a.b", 1)?.frame.asText();
  const frame = packetFrame("a.b", 1, { ErrorCode: 0 });
  answers.add("a.b", 1, frame, 7);
  vi.advanceTimersByTime(100_000);
  // Another answer restarts the timer too: the first is still found at 200 seconds. Both finds
  // restart it again, so it runs out at 420.
  answers.add("a.b", 2, frame, 8);
  vi.advanceTimersByTime(100_000);
  expect(find()).toBe(frame.asText());
  vi.advanceTimersByTime(100_000);
  expect(find()).toBe(frame.asText());
  vi.advanceTimersByTime(120_000);
  expect(find()).toBeUndefined();
});
