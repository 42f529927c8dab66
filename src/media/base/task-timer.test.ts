import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TaskTimer, type TaskKind, type TaskOptions } from "./task-timer.ts";

/** Runs the timer's own worker script in the test's time. */
class TimerWorker {
  /** While the page is busy, messages to it wait. */
  static isPageBusy = false;
  static readonly waiting: (() => void)[] = [];

  onmessage?: (event: { data: object }) => void;
  private readonly receive: (event: { data: object }) => void;

  constructor(script: string) {
    const post = (data: object) => {
      TimerWorker.waiting.push(() => this.onmessage?.({ data }));
      if (!TimerWorker.isPageBusy) TimerWorker.deliver();
    };
    // oxlint-disable-next-line typescript/no-implied-eval
    this.receive = new Function("postMessage", `let onmessage; ${script}; return onmessage;`)(post);
  }

  static deliver(): void {
    for (const message of TimerWorker.waiting.splice(0)) message();
  }

  postMessage(data: object): void {
    this.receive({ data });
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
  vi.stubGlobal("Worker", TimerWorker);
  vi.stubGlobal("Blob", function (parts: string[]) {
    return parts;
  });
  vi.spyOn(URL, "createObjectURL").mockImplementation(String);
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

test("a page that was busy gets one tick of its worker, and not all that it has missed", () => {
  const callback = vi.fn();
  const task = TaskTimer.run("intervalInWorker", callback, { delay: 100 });
  TimerWorker.isPageBusy = true;
  vi.advanceTimersByTime(1000);
  TimerWorker.isPageBusy = false;
  TimerWorker.deliver();
  expect(callback).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(200);
  expect(callback).toHaveBeenCalledTimes(3);
  TaskTimer.clearTask(task);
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
