import { ChatCore } from "../client-hub.ts";

const TASK_ID = "channel-reconnect";
const GROWTH = 1.5;

/** Somebody waits in front of an active page; a page in the background must not wear out battery and service. */
const ACTIVE_PAUSE_MS = { shortest: 500, longest: 5_000 };
const INACTIVE_PAUSE_MS = { shortest: 1_000, longest: 300_000 };

/** Tries to connect again and again, with growing pauses, until it is stopped. */
export class Reconnection {
  private _intendedDelay = ACTIVE_PAUSE_MS.shortest;

  /** An attempt that is under way is left alone as long as `getTimeLeft` gives it. */
  constructor(
    private readonly reconnect: () => void,
    private readonly getTimeLeft: () => number,
  ) {}

  /** The first attempt comes after the shortest pause, or after the one given. */
  start(firstPauseMs?: number): void {
    this.stop();
    ChatCore.taskScheduler.addTask({
      id: TASK_ID,
      intervalMs: firstPauseMs ?? this._intendedDelay,
      callback: this.attempt,
      context: this,
    });
  }

  stop(): void {
    ChatCore.taskScheduler.removeTask(TASK_ID);
    this._intendedDelay = findPauseLimits().shortest;
  }

  private attempt(): void {
    const timeLeft = this.getTimeLeft();
    if (timeLeft > 0) {
      // Not later than usual: the attempt may fail before its time is over.
      ChatCore.taskScheduler.updateTaskInterval(TASK_ID, Math.min(this._intendedDelay, timeLeft));
      return;
    }

    const { shortest, longest } = findPauseLimits();
    this._intendedDelay = Math.min(Math.max(this._intendedDelay * GROWTH, shortest), longest);
    ChatCore.ssoLog.debug(
      `ChatChannel reconnects at ${new Date().toLocaleTimeString()}, then after ${this._intendedDelay} ms`,
    );
    ChatCore.taskScheduler.updateTaskInterval(TASK_ID, this._intendedDelay);
    this.reconnect();
  }
}

/** Hosts that cannot tell whether they are in the foreground count as active. */
function findPauseLimits(): typeof ACTIVE_PAUSE_MS {
  const isActive = ChatCore.store.get("activityMonitor")?.isActive ?? true;
  return isActive ? ACTIVE_PAUSE_MS : INACTIVE_PAUSE_MS;
}
