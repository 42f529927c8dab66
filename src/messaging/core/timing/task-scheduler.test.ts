/*
 * Checks the scheduler, the steady clock that it measures by and the service's time built on that
 * clock, all under fake timers that start at 0. Callbacks write their name and moment into one
 * list, so a single expectation covers order and time. Advancing the timers stands for time that
 * passes, while setting the system time stands for a changed clock or a device that slept.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TimeManager } from "./server-time.ts";
import { getSteadyTime } from "./steady-clock.ts";
import { TaskScheduler } from "./task-scheduler.ts";

let scheduler: TaskScheduler;
let runs: string[];

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  scheduler = new TaskScheduler();
  runs = [];
});

afterEach(() => vi.useRealTimers());

function run(name: string): () => void {
  return () => void runs.push(`${name} ${Date.now()}`);
}

test("runs each task in its interval, those due together in the order of their scheduling", () => {
  scheduler.addTask({ id: "slow", intervalMs: 200, callback: run("slow") });
  scheduler.addTask({ id: "quick", intervalMs: 100, callback: run("quick") });
  scheduler.addOnceTask({ id: "once", intervalMs: 100, callback: run("once") });
  vi.advanceTimersByTime(200);
  // After its run at 100 "quick" is put behind "slow" in the scheduler's map. Both are due at 200,
  // so "slow" goes first although "quick" ran before.
  expect(runs).toEqual(["quick 100", "once 100", "slow 200", "quick 200"]);
});

test("waits at least 16 ms before the first run only", () => {
  scheduler.addTask({ id: "a", intervalMs: 5, callback: run("a") });
  vi.advanceTimersByTime(26);
  // The minimum counts only when a task is added: 16, then 16 + 5 = 21 and 21 + 5 = 26.
  expect(runs).toEqual(["a 16", "a 21", "a 26"]);
});

test("a task replaces the one with its ID; a changed interval starts now", () => {
  scheduler.addTask({ id: "a", intervalMs: 100, callback: run("old") });
  vi.advanceTimersByTime(90);
  scheduler.addTask({ id: "a", intervalMs: 100, callback: run("new") });
  vi.advanceTimersByTime(90);
  scheduler.updateTaskInterval("a", 50);
  vi.advanceTimersByTime(100);
  // The replacement at 90 would be due at 190. The new interval, set at 180, moves that to 180 +
  // 50 = 230, and the next run to 280.
  expect(runs).toEqual(["new 230", "new 280"]);

  scheduler.removeTask("a");
  expect(vi.getTimerCount()).toBe(0);
});

test("tasks may remove and move themselves, and a failing one stops nobody", () => {
  const complain = vi.spyOn(console, "warn").mockReturnValue();
  scheduler.addTask({
    id: "failing",
    intervalMs: 100,
    callback: () => {
      run("failing")();
      throw new Error("no");
    },
  });
  scheduler.addTask({
    id: "removing",
    intervalMs: 100,
    callback: () => {
      run("removing")();
      scheduler.removeTask("removing");
    },
  });
  scheduler.addTask({
    id: "moving",
    intervalMs: 100,
    callback: () => {
      run("moving")();
      scheduler.updateTaskInterval("moving", 150);
    },
  });
  vi.advanceTimersByTime(250);
  // The failing task keeps its interval because its error is caught before it is rescheduled.
  // "moving" sets its own next time, 100 + 150 = 250, which the pass leaves alone.
  expect(runs).toEqual(["failing 100", "removing 100", "moving 100", "failing 200", "moving 250"]);
  expect(complain).toHaveBeenCalledWith("Task failing execution failed:", expect.any(Error));
});

test("a task that is due in months does not keep the platform's timer busy", () => {
  const setTimer = vi.spyOn(globalThis, "setTimeout");
  const fortyDays = 40 * 24 * 60 * 60 * 1000;
  scheduler.addOnceTask({ id: "far", intervalMs: fortyDays, callback: run("far") });
  expect(setTimer).toHaveBeenLastCalledWith(expect.any(Function), 2 ** 31 - 1);

  vi.advanceTimersByTime(fortyDays);
  expect(runs).toEqual([`far ${fortyDays}`]);
  // Forty days are 3,456,000,000 ms. The first timer covers 2,147,483,647 of them and the second
  // the remaining 1,308,516,353.
  expect(setTimer).toHaveBeenCalledTimes(2);
});

test("goes on when the device's clock is put back, and counts the time in which the device slept", () => {
  scheduler.addTask({ id: "a", intervalMs: 60_000, callback: () => runs.push("a") });
  vi.advanceTimersByTime(50_000);
  // The clock goes back an hour after 50 of the 60 seconds. The task still needs just the last 10.
  vi.setSystemTime(Date.now() - 3_600_000);
  vi.advanceTimersByTime(9_000);
  expect(runs).toEqual([]);
  vi.advanceTimersByTime(1_000);
  expect(runs).toEqual(["a"]);

  scheduler.addTask({ id: "b", intervalMs: 60_000, callback: () => runs.push("b") });
  vi.setSystemTime(Date.now() + 3_600_000);
  // Adding "c" makes the scheduler compute its delay anew. It finds "b" overdue by the hour slept
  // and arms the timer with 0; the timer armed before would still wait its minute.
  scheduler.addTask({ id: "c", intervalMs: 1_000, callback: () => {} });
  vi.advanceTimersByTime(0);
  expect(runs).toContain("b");
});

test("knows the service's time from the start of the request that asked for it", () => {
  const time = new TimeManager();
  time.calculateTimeOffsetWithServer(getSteadyTime(), 5_000_000);
  // NaN is ignored, so the offset from the line above stays.
  time.calculateTimeOffsetWithServer(getSteadyTime(), Number("no number"));
  vi.advanceTimersByTime(300);
  expect(time.getServerTimeMs()).toBe(5_000_300);
  expect(time.getServerTimeSeconds()).toBe(5_000);
});
