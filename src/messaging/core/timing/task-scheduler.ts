import { getSteadyTime } from "./steady-clock.ts";

interface TaskOptions {
  readonly id: string;
  readonly intervalMs?: number;
  readonly callback?: () => unknown;
  readonly context?: unknown;
  readonly isOnce?: boolean;
}

interface Task {
  readonly id: string;
  readonly callback?: () => unknown;
  readonly context?: unknown;
  readonly isOnce: boolean;
  intervalMs: number;
  nextExecuteTime: number;
}

const SHORTEST_FIRST_DELAY_MS = 16;

/** The platform fires a longer timer at once; the pass then finds nothing due and arms the timer again. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Runs all periodic and delayed work of the client on one timer. A task replaces the one with the same ID. */
export class TaskScheduler {
  private readonly tasks = new Map<string, Task>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  addTask({
    id,
    intervalMs = SHORTEST_FIRST_DELAY_MS,
    callback,
    context,
    isOnce = false,
  }: TaskOptions): void {
    this.tasks.delete(id);
    this.tasks.set(id, {
      id,
      callback,
      context,
      isOnce,
      intervalMs,
      nextExecuteTime: getSteadyTime() + Math.max(intervalMs, SHORTEST_FIRST_DELAY_MS),
    });
    this.armTimer();
  }

  addOnceTask(options: Omit<TaskOptions, "isOnce">): void {
    this.addTask({ ...options, isOnce: true });
  }

  removeTask(id: string): void {
    if (this.tasks.delete(id)) this.armTimer();
  }

  updateTaskInterval(id: string, intervalMs: number): void {
    const task = this.tasks.get(id);
    if (!task) return;

    task.intervalMs = intervalMs;
    this.reschedule(task, getSteadyTime() + intervalMs);
    this.armTimer();
  }

  clearAllTasks(): void {
    this.tasks.clear();
    this.armTimer();
  }

  dispose(): void {
    this.clearAllTasks();
  }

  private runDueTasks(): void {
    const passTime = getSteadyTime();
    for (
      let task = this.findNext();
      task && task.nextExecuteTime <= passTime;
      task = this.findNext()
    ) {
      runTask(task);

      // The callback may have removed or replaced its own task, or given it another time.
      if (this.tasks.get(task.id) !== task) continue;
      if (task.isOnce) this.tasks.delete(task.id);
      else if (task.nextExecuteTime <= passTime)
        this.reschedule(task, passTime + Math.max(task.intervalMs, 1));
    }
    this.armTimer();
  }

  /** Among tasks that are due at the same time the one that was scheduled earlier comes first. */
  private findNext(): Task | undefined {
    let next: Task | undefined;
    for (const task of this.tasks.values()) {
      if (!next || task.nextExecuteTime < next.nextExecuteTime) next = task;
    }
    return next;
  }

  private reschedule(task: Task, nextExecuteTime: number): void {
    task.nextExecuteTime = nextExecuteTime;
    this.tasks.delete(task.id);
    this.tasks.set(task.id, task);
  }

  private armTimer(): void {
    clearTimeout(this.timer);
    const next = this.findNext();
    if (!next) return;

    const delay = Math.min(Math.max(next.nextExecuteTime - getSteadyTime(), 0), LONGEST_TIMER_MS);
    this.timer = setTimeout(() => this.runDueTasks(), delay);
  }
}

function runTask(task: Task): void {
  try {
    task.callback?.call(task.context);
  } catch (error) {
    console.warn(`Task ${task.id} execution failed:`, error);
  }
}
