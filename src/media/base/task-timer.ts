import type { TIMER_TYPE } from "./enums.ts";
import { cancelIdle, requestIdle } from "./idle-callback.ts";
import type { ValueOf } from "../protocol/index.ts";

export type TaskKind = ValueOf<typeof TIMER_TYPE>;

export interface TaskOptions {
  /** In milliseconds. */
  delay?: number;
  /** How many runs; 0 means without end. */
  count?: number;
  /** Another way to give the delay. */
  fps?: number;
  /** Whether a task that follows the page's frames goes on while the page is hidden. */
  backgroundTask?: boolean;
}

interface Task extends Required<Omit<TaskOptions, "fps">> {
  readonly taskID: number;
  readonly callback: () => unknown;
  loopCount: number;
  /** Takes back whatever would run the task next. */
  cancel?: () => void;
}

const DEFAULTS = { delay: 2000, count: 0, backgroundTask: true };
const DEFAULTS_OF_KIND: Readonly<Record<TaskKind, typeof DEFAULTS>> = {
  interval: DEFAULTS,
  timeout: DEFAULTS,
  ric: { ...DEFAULTS, delay: 10_000 },
  raf: { ...DEFAULTS, delay: 16.6 },
  intervalInWorker: DEFAULTS,
};

/**
 * Browsers slow down the timers of hidden pages, but not those of workers. A tick waits until the page is done with the
 * one before: in a page that is too slow they would pile up, and nothing else would ever get its turn.
 */
const WORKER_SCRIPT = `
  const intervals = new Map();
  const unanswered = new Set();
  const tick = (taskId) => {
    if (unanswered.has(taskId)) return;
    unanswered.add(taskId);
    postMessage({ type: "tick", taskId });
  };
  onmessage = ({ data: { type, taskId, delay } }) => {
    unanswered.delete(taskId);
    if (type === "done") return;
    clearInterval(intervals.get(taskId));
    intervals.delete(taskId);
    if (type === "start") intervals.set(taskId, setInterval(tick, delay, taskId));
  };
`;

/** Everything that the media client does again and again, or later. A callback that throws ends a chain of timeouts, idle times or frames. */
export class TaskTimer {
  private static readonly taskMap = new Map<number, Task>();
  private static readonly workerTasks = new Map<number, Task>();
  private static currentTaskID = 1;
  private static sharedWorker: Worker | undefined;

  /** Answers the ID that stops the task. */
  static run(kind: TaskKind, callback: () => unknown, options: TaskOptions = {}): number {
    const defaults = DEFAULTS_OF_KIND[kind];
    const task: Task = {
      taskID: TaskTimer.generateTaskID(),
      callback,
      delay: options.delay ?? toDelay(options.fps) ?? defaults.delay,
      count: options.count ?? defaults.count,
      backgroundTask: options.backgroundTask ?? defaults.backgroundTask,
      loopCount: 0,
    };
    TaskTimer.taskMap.set(task.taskID, task);
    TaskTimer.start(kind, task);
    return task.taskID;
  }

  static hasTask(taskID: number): boolean {
    return TaskTimer.taskMap.has(taskID);
  }

  static clearTask(taskID: number): true {
    TaskTimer.taskMap.get(taskID)?.cancel?.();
    TaskTimer.taskMap.delete(taskID);
    return true;
  }

  private static generateTaskID(): number {
    return TaskTimer.currentTaskID++;
  }

  private static start(kind: TaskKind, task: Task): void {
    if (kind === "interval") TaskTimer.startInterval(task);
    else if (kind === "timeout") TaskTimer.startTimeouts(task);
    else if (kind === "ric") TaskTimer.startIdleCallbacks(task);
    else if (kind === "raf") TaskTimer.startFrames(task);
    else TaskTimer.startInWorker(task);
  }

  private static runOnce(task: Task): void {
    task.callback();
    task.loopCount++;
  }

  /** Whether the task is over; its last run clears it. */
  private static isBreakLoop(task: Task): boolean {
    if (!TaskTimer.hasTask(task.taskID)) return true;
    if (task.count === 0 || task.loopCount < task.count) return false;

    return TaskTimer.clearTask(task.taskID);
  }

  private static startInterval(task: Task): void {
    const interval = setInterval(() => {
      TaskTimer.runOnce(task);
      TaskTimer.isBreakLoop(task);
    }, task.delay);
    task.cancel = () => clearInterval(interval);
  }

  private static startTimeouts(task: Task): void {
    const timeout = setTimeout(() => {
      TaskTimer.runOnce(task);
      if (!TaskTimer.isBreakLoop(task)) TaskTimer.startTimeouts(task);
    }, task.delay);
    task.cancel = () => clearTimeout(timeout);
  }

  private static startIdleCallbacks(task: Task): void {
    const phase = new Phase(task.delay);
    const request = () => {
      const handle = requestIdle(step, { timeout: task.delay });
      task.cancel = () => cancelIdle(handle);
    };
    const step = () => {
      if (phase.isDue()) TaskTimer.runOnce(task);
      if (!TaskTimer.isBreakLoop(task)) request();
    };
    request();
  }

  private static startFrames(task: Task): void {
    const phase = new Phase(task.delay);
    const isInBackground = () => task.backgroundTask && document.hidden;
    let cancelNext: () => void;

    // One thing at a time drives the task: frames while the page is seen, timeouts while it is hidden.
    const request = () => {
      if (isInBackground()) {
        const timeout = setTimeout(step, phase.getRest());
        cancelNext = () => clearTimeout(timeout);
      } else {
        const frame = requestAnimationFrame(step);
        cancelNext = () => cancelAnimationFrame(frame);
      }
    };
    const step = () => {
      if (phase.isDue()) TaskTimer.runOnce(task);
      if (!TaskTimer.isBreakLoop(task)) request();
    };
    const handleVisibilityChange = () => {
      cancelNext();
      request();
    };

    request();
    if (task.backgroundTask) document.addEventListener("visibilitychange", handleVisibilityChange);
    task.cancel = () => {
      cancelNext();
      document.removeEventListener("visibilitychange", handleVisibilityChange);
    };
  }

  private static startInWorker(task: Task): void {
    const { taskID: taskId, delay } = task;
    TaskTimer.sharedWorker ??= TaskTimer.createWorker();
    TaskTimer.workerTasks.set(taskId, task);
    TaskTimer.sharedWorker.postMessage({ type: "start", taskId, delay });
  }

  private static createWorker(): Worker {
    const script = new Blob([WORKER_SCRIPT], { type: "text/javascript" });
    const worker = new Worker(URL.createObjectURL(script));
    worker.onmessage = ({ data }: MessageEvent<{ taskId: number }>) =>
      TaskTimer.handleTick(data.taskId);
    return worker;
  }

  private static handleTick(taskId: number): void {
    const task = TaskTimer.workerTasks.get(taskId);
    if (!task) return;

    const isOver = TaskTimer.isBreakLoop(task);
    if (isOver) TaskTimer.workerTasks.delete(taskId);
    try {
      if (!isOver) TaskTimer.runOnce(task);
    } finally {
      TaskTimer.sharedWorker?.postMessage({ type: isOver ? "stop" : "done", taskId });
    }
  }
}

/** Keeps a task in step: a run that comes late shortens the wait for the next one. */
class Phase {
  private lastTime = performance.now();

  constructor(private readonly delay: number) {}

  isDue(): boolean {
    const now = performance.now();
    const elapsed = now - this.lastTime;
    if (elapsed < this.delay) return false;

    this.lastTime = now - Math.floor(elapsed % this.delay);
    return true;
  }

  getRest(): number {
    return Math.max(0, this.delay - (performance.now() - this.lastTime));
  }
}

function toDelay(fps: number | undefined): number | undefined {
  return fps ? Number((1000 / fps).toFixed(2)) : undefined;
}
