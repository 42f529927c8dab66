interface IntervalCallback {
  onInterval(timerID: number): void;
  delete(): void;
}

interface TimeoutCallback {
  onTimeout(): void;
  delete(): void;
}

/** The call core's timers. */
export const JSTimer = {
  timerMap: new Map<
    number,
    { timer: ReturnType<typeof setInterval>; callback: IntervalCallback }
  >(),

  /** An interval that runs under the same ID ends first. */
  startInterval(timerID: number, periodMs: number, callback: IntervalCallback): void {
    JSTimer.stopInterval(timerID);
    const timer = setInterval(() => callback.onInterval(timerID), periodMs);
    JSTimer.timerMap.set(timerID, { timer, callback });
  },

  stopInterval(timerID: number): void {
    const running = JSTimer.timerMap.get(timerID);
    if (!running) return;

    JSTimer.timerMap.delete(timerID);
    clearInterval(running.timer);
    running.callback.delete();
  },

  /** Ends at once, not with the timer, which nothing can stop. */
  async startTimeout(delayMs: number, callback: TimeoutCallback): Promise<void> {
    setTimeout(() => {
      callback.onTimeout();
      callback.delete();
    }, delayMs);
  },
};
