/** Mostly it takes a few seconds. After this time people should know that something is wrong. */
const LIMIT_MS = 30_000;

/** Lets work wait for what was lost and is being renewed: a log-in, or the connection. */
export class AwaitedReturn {
  private readonly waiting = new Set<(isThere: boolean) => void>();

  /** Answers false when it does not come back in time, or not for this user. */
  wait(): Promise<boolean> {
    return new Promise((resolve) => {
      const end = (isThere: boolean): void => {
        clearTimeout(timer);
        this.waiting.delete(end);
        resolve(isThere);
      };
      const timer = setTimeout(end, LIMIT_MS, false);
      this.waiting.add(end);
    });
  }

  settle(isThere: boolean): void {
    for (const end of this.waiting) end(isThere);
  }
}
