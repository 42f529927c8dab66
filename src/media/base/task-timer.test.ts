import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TaskTimer, type TaskKind, type TaskOptions } from "./task-timer.ts";

/** Ticks as the timer's worker does, in the test's own time. */
class TickingWorker {
  onmessage?: (event: { data: object }) => void;
  private readonly intervals = new Map<number, NodeJS.Timeout>();

  postMessage({ type, taskId, delay }: { type: string; taskId: number; delay: number }): void {
    clearInterval(this.intervals.get(taskId));
    if (type !== "start") return;
    const tick = () => this.onmessage?.({ data: { type: "tick", taskId } });
    this.intervals.set(taskId, setInterval(tick, delay));
  }
}

const page = Object.assign(new EventTarget(), { hidden: false });

/** No frames come while the page is hidden. */
function requestFrame(callback: () => void): NodeJS.Timeout {
  const frame = setInterval(() => {
    if (page.hidden) return;
    clearInterval(frame);
    callback();
  }, 16);
  return frame;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("requestAnimationFrame", requestFrame);
  vi.stubGlobal("cancelAnimationFrame", clearInterval);
  vi.stubGlobal("document", page);
  vi.stubGlobal("Worker", TickingWorker);
});

afterEach(() => {
  page.hidden = false;
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each<[TaskKind, TaskOptions, number]>([
  ["interval", { count: 3 }, 6000],
  ["timeout", { count: 3, delay: 10_000 }, 30_000],
  ["ric", { count: 3, delay: 2000 }, 6100],
  ["raf", { count: 3, fps: 30, delay: 100 }, 400],
  ["intervalInWorker", { count: 3, fps: 10 }, 300],
])("%s runs as often as asked, and then no more", (kind, options, duration) => {
  const callback = vi.fn();
  const task = TaskTimer.run(kind, callback, options);
  vi.advanceTimersByTime(duration);
  expect(callback).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(duration);
  expect(callback).toHaveBeenCalledTimes(3);
  expect(TaskTimer.hasTask(task)).toBe(false);
});

test("a cleared task is over at once", () => {
  const callback = vi.fn();
  const task = TaskTimer.run("interval", callback);
  vi.advanceTimersByTime(2000);
  expect(TaskTimer.clearTask(task)).toBe(true);
  vi.advanceTimersByTime(10_000);
  expect(callback).toHaveBeenCalledOnce();
  expect(TaskTimer.clearTask(task)).toBe(true);
});

test("a task that follows the page's frames goes on while the page is hidden, at the same pace", () => {
  const callback = vi.fn();
  const task = TaskTimer.run("raf", callback, { delay: 100 });
  for (const hidden of [true, false, true, false, true]) {
    page.hidden = hidden;
    page.dispatchEvent(new Event("visibilitychange"));
    vi.advanceTimersByTime(1000);
  }
  TaskTimer.clearTask(task);
  expect(callback.mock.calls.length).toBeGreaterThan(40);
  expect(callback.mock.calls.length).toBeLessThanOrEqual(50);
});
