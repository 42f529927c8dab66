import { setTimeout, unattended } from "../unattended.ts";

/** Whoever has taken more than this of the service's time lately waits for everybody else. */
const FREE_MS = 20;
const PERIOD_MS = 100;

/** What a request brings may have to be written, which keeps the disk from others for about this long. */
const BYTES_PER_MS = 16 * 1024;

interface Turn {
  readonly who: string;
  readonly bytes: number;
  readonly work: () => void;
}

/**
 * Lets nobody stand still because of somebody else. Most work is done at once; that of somebody who asks for a lot has
 * to wait, piece by piece, and after each piece the others have twice the time that it took.
 */
export class Turns {
  private readonly waiting: Turn[] = [];
  private isNextPlanned = false;
  private spent = new Map<string, number>();
  private periodEnd = 0;

  /** Call the answered function when nobody waits for the work any more. */
  take(who: string, bytes: number, work: () => void): () => void {
    const turn = { who, bytes, work };
    if (this.hasTakenMuch(who)) {
      this.waiting.push(turn);
      if (!this.isNextPlanned) this.planNext(0);
    } else {
      this.do(turn);
    }
    return () => this.forget(turn);
  }

  private forget(turn: Turn): void {
    const index = this.waiting.indexOf(turn);
    if (index !== -1) this.waiting.splice(index, 1);
  }

  /** Answers how much of everybody's time it took. */
  private do({ who, bytes, work }: Turn): number {
    const start = performance.now();
    void unattended(work)();
    const taken = performance.now() - start + bytes / BYTES_PER_MS;
    this.spent.set(who, (this.spent.get(who) ?? 0) + taken);
    return taken;
  }

  private hasTakenMuch(who: string): boolean {
    const now = performance.now();
    if (now >= this.periodEnd) {
      this.periodEnd = now + PERIOD_MS;
      // What was long ago counts less and less.
      const halves = [...this.spent].map(([name, spent]) => [name, spent / 2] as const);
      this.spent = new Map(halves.filter(([, spent]) => spent > 1));
    }
    return (this.spent.get(who) ?? 0) > FREE_MS;
  }

  private doNext(): void {
    this.isNextPlanned = false;
    if (this.waiting.length === 0) return;

    const taken = this.do(this.takeModest());
    if (this.waiting.length > 0) this.planNext(2 * taken);
  }

  private planNext(delayMs: number): void {
    this.isNextPlanned = true;
    setTimeout(() => this.doNext(), delayMs);
  }

  /** Of those who wait, whoever has taken least comes next. */
  private takeModest(): Turn {
    const spent = this.waiting.map(({ who }) => this.spent.get(who) ?? 0);
    const [turn] = this.waiting.splice(spent.indexOf(Math.min(...spent)), 1);
    return turn;
  }
}
