/** Whoever has taken more than this of the service's time lately waits for everybody else. */
const FREE_MS = 10;
const PERIOD_MS = 100;

interface Turn {
  readonly who: string;
  readonly work: () => void;
}

/**
 * Lets nobody stand still because of somebody else. Most work is done at once; that of somebody who asks for a lot has
 * to wait, piece by piece, and after each piece the others have as much time as it took.
 */
export class Turns {
  private readonly waiting: Turn[] = [];
  private timer: NodeJS.Timeout | undefined;
  private spent = new Map<string, number>();
  private periodEnd = 0;

  take(who: string, work: () => void): void {
    if (this.hasTakenMuch(who)) {
      this.waiting.push({ who, work });
      this.timer ??= setTimeout(() => this.doNext(), 0);
    } else {
      this.measure(who, work);
    }
  }

  private measure(who: string, work: () => void): number {
    const start = performance.now();
    work();
    const taken = performance.now() - start;
    this.spent.set(who, (this.spent.get(who) ?? 0) + taken);
    return taken;
  }

  private hasTakenMuch(who: string): boolean {
    const now = performance.now();
    if (now >= this.periodEnd) {
      this.periodEnd = now + PERIOD_MS;
      this.spent = new Map();
    }
    return (this.spent.get(who) ?? 0) > FREE_MS;
  }

  private doNext(): void {
    const next = this.waiting.shift();
    this.timer = undefined;
    if (!next) return;

    const taken = this.measure(next.who, next.work);
    if (this.waiting.length > 0) this.timer = setTimeout(() => this.doNext(), taken);
  }
}
