import { LatestCall } from "#common";

import { LOG_PREFIX } from "../constants.ts";
import type { CallEngine } from "./call-engine.ts";
import type { EngineLogin } from "./engine-login.ts";

/** What is under way for the call that there is. What it brings after that call has ended comes too late. */
export class PresentCall {
  private readonly latestCall = new LatestCall();
  /** Each call has its own: what the last one has left open, such as a question to the user, stops nobody. */
  private ongoing = new Set<string>();

  constructor(private readonly login: EngineLogin) {}

  /** From now on no operation of an earlier call counts. Answers how to ask whether this one is still there. */
  begin(): () => boolean {
    return this.latestCall.begin();
  }

  join(): () => boolean {
    return this.latestCall.join();
  }

  end(): void {
    this.latestCall.cancel();
    this.ongoing = new Set();
  }

  /** Keeps a second press from doing again what is still under way. */
  async runOnce(name: string, operation: () => Promise<void>): Promise<void> {
    const { ongoing } = this;
    if (ongoing.has(name)) {
      console.warn(`${LOG_PREFIX}previous ${name}() is ongoing, please avoid repeated calls`);
      return;
    }

    ongoing.add(name);
    try {
      await operation();
    } finally {
      ongoing.delete(name);
    }
  }

  /** The same for what a call can do without: a failure is logged, and the call goes on. */
  attempt(
    name: string,
    operation: (engine: CallEngine, isPresent: () => boolean) => Promise<unknown>,
  ): Promise<void> {
    return this.runOnce(name, async () => {
      try {
        await operation(this.login.requireEngine(), this.join());
      } catch (error) {
        console.warn(`${LOG_PREFIX}${name} failed, error: `, error);
      }
    });
  }
}
