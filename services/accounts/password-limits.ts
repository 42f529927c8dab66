import { isIPv6 } from "node:net";
import { AccountRefusal } from "./account-refusal.ts";

/** Work with passwords takes long on purpose. These are done or refused within seconds. */
const MAX_UNDER_WAY = 200;
const MAX_UNDER_WAY_OF_LINE = 20;

const FREE_FAILURES = 10;
const FIRST_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 60_000;

/** The name that failed longest ago is forgotten first. */
const MAX_FAILED_NAMES = 10_000;
/** No account has a longer name. */
const MAX_NAME_LENGTH = 32;

/** Every IPv6 line has as many addresses as it wants, which begin alike. */
const GROUPS_OF_LINE = 4;

interface Failures {
  readonly count: number;
  readonly pauseEndsAt: number;
}

/** Keeps guessing slow, and strangers who try many passwords at once from making all others wait. */
export class PasswordLimits {
  private readonly underWay = new Map<string, number>();
  private countUnderWay = 0;
  private readonly failures = new Map<string, Failures>();

  /** Does work with a password for whoever asks from this address, unless too much waits already. */
  async work<Result>(address: string, work: () => Promise<Result>): Promise<Result> {
    const line = lineOf(address);
    const countOfLine = this.underWay.get(line) ?? 0;
    if (countOfLine >= MAX_UNDER_WAY_OF_LINE || this.countUnderWay >= MAX_UNDER_WAY) {
      throw tooMany();
    }

    this.countUnderWay++;
    this.underWay.set(line, countOfLine + 1);
    try {
      return await work();
    } finally {
      this.countUnderWay--;
      const countLeft = this.underWay.get(line)! - 1;
      if (countLeft > 0) this.underWay.set(line, countLeft);
      else this.underWay.delete(line);
    }
  }

  /**
   * The same for a log-in. After some failures the name has to wait, but only for the address that they came from:
   * nobody can lock others out.
   */
  async logIn<Result>(address: string, name: string, work: () => Promise<Result>): Promise<Result> {
    const key = `${lineOf(address)} ${name.trim().slice(0, MAX_NAME_LENGTH).toLowerCase()}`;
    const pauseEndsAt = this.failures.get(key)?.pauseEndsAt ?? 0;
    if (performance.now() < pauseEndsAt) throw tooMany();

    try {
      const result = await this.work(address, work);
      this.failures.delete(key);
      return result;
    } catch (error) {
      if (error instanceof AccountRefusal && error.status === 401) this.addFailure(key);
      throw error;
    }
  }

  private addFailure(key: string): void {
    const count = (this.failures.get(key)?.count ?? 0) + 1;
    const pauseMs =
      count < FREE_FAILURES
        ? 0
        : Math.min(FIRST_PAUSE_MS * 2 ** (count - FREE_FAILURES), MAX_PAUSE_MS);

    // Behind all others.
    this.failures.delete(key);
    this.failures.set(key, { count, pauseEndsAt: performance.now() + pauseMs });
    if (this.failures.size > MAX_FAILED_NAMES) {
      const [oldest] = this.failures.keys();
      this.failures.delete(oldest);
    }
  }
}

function lineOf(address: string): string {
  // Also where an IPv4 address is written as one of IPv6.
  if (!isIPv6(address) || address.includes(".")) return address;

  const [start, end] = address.split("::").map((part) => part.split(":"));
  const left = end ? Array<string>(8 - start.length - end.length).fill("0") : [];
  return [...start, ...left, ...(end ?? [])].slice(0, GROUPS_OF_LINE).join(":");
}

function tooMany(): AccountRefusal {
  return new AccountRefusal(429, "尝试次数过多，请稍后再试");
}
