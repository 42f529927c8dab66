import { LOG_PREFIX } from "../constants.ts";

/** Keeps a second press from doing again what is still under way. */
export class RepeatedCalls {
  private readonly ongoing = new Set<string>();

  /** Answers nothing when an operation of this name runs. */
  async avoid<Result>(name: string, operation: () => Promise<Result>): Promise<Result | undefined> {
    if (this.ongoing.has(name)) {
      console.warn(`${LOG_PREFIX}previous ${name}() is ongoing, please avoid repeated calls`);
      return undefined;
    }

    this.ongoing.add(name);
    try {
      return await operation();
    } finally {
      this.ongoing.delete(name);
    }
  }
}
