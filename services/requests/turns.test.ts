/*
 * Tests the sharing of time with two clocks that move apart: the variable read as performance.now
 * says how long work took, and the fake timers say when waiting work gets its turn.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Turns } from "./turns.ts";

/** Work takes as long as the test says. */
let now = 0;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  vi.spyOn(performance, "now").mockImplementation(() => now);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it("lets whoever asks for a lot wait for the others, who get twice as much time", () => {
  const turns = new Turns();
  const done: string[] = [];
  const ask = (who: string, work: string, milliseconds: number) =>
    turns.take(who, 0, () => {
      now += milliseconds;
      done.push(work);
    });

  for (const work of ["first", "second", "third"]) ask("greedy", work, 30);
  ask("anna", "Hello", 1);
  expect(done).toEqual(["first", "Hello"]);

  // The second piece takes 30 ms, so the third has to wait 60: it is still missing at 59 and done
  // at 61.
  vi.advanceTimersByTime(1);
  expect(done.at(-1)).toBe("second");
  vi.advanceTimersByTime(58);
  expect(done.at(-1)).toBe("second");
  vi.advanceTimersByTime(2);
  expect(done.at(-1)).toBe("third");

  // Each round starts a new period, which halves the 90 ms of the greedy one: 45, 22.5, 11.25,
  // 5.6, 2.8. That is below the limit of 20, so the next work is done at once.
  for (let period = 0; period < 5; period++) {
    now += 100;
    ask("anna", "Hello", 0);
  }
  ask("greedy", "later", 1);
  expect(done.at(-1)).toBe("later");
});

it("forgets what nobody waits for any more", () => {
  const turns = new Turns();
  const done: string[] = [];
  const ask = (work: string) =>
    turns.take("greedy", 0, () => {
      now += 30;
      done.push(work);
    });
  ask("first");
  const [forget] = [ask("second"), ask("third")];
  forget();
  vi.advanceTimersByTime(1);
  expect(done).toEqual(["first", "third"]);

  ask("fourth")();
  vi.advanceTimersByTime(1000);
  expect(done).toEqual(["first", "third"]);
});
