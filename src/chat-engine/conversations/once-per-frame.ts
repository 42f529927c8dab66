/** When no frame comes: the page is hidden, or there is no page. */
const LONGEST_WAIT_MS = 50;

/** Does work at once, and from then on at most once per frame, for as long as there is more. Only the latest counts. */
export class OncePerFrame {
  private waitingWork?: () => void;
  private stopWaiting?: () => void;

  run(work: () => void): void {
    if (this.stopWaiting) {
      this.waitingWork = work;
      return;
    }
    this.stopWaiting = waitForFrame(() => this.flush());
    work();
  }

  /** Forgets the work that waits. */
  cancel(): void {
    this.stopWaiting?.();
    this.stopWaiting = undefined;
    this.waitingWork = undefined;
  }

  /** Does at once what waits. */
  flush(): void {
    const work = this.waitingWork;
    this.cancel();
    if (work) this.run(work);
  }
}

export function nextFrame(): Promise<void> {
  return new Promise((resolve) => void waitForFrame(resolve));
}

function waitForFrame(callback: () => void): () => void {
  const stop = () => {
    clearTimeout(timer);
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
  const settle = () => {
    stop();
    callback();
  };
  const timer = setTimeout(settle, LONGEST_WAIT_MS);
  const frame = globalThis.requestAnimationFrame?.(settle);
  return stop;
}
