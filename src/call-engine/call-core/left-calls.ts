import { keepThroughReloads, takeKept } from "#common";

const KEPT_NAME = "leftCalls";

/**
 * The last call with each person that this page has left, or that was left by the page before its reload. Without a
 * line the other one hasn't heard of it.
 */
export class LeftCalls {
  private readonly callIDs: Map<string, string>;

  constructor() {
    const kept = (takeKept(KEPT_NAME) ?? {}) as Record<string, string>;
    this.callIDs = new Map(Object.entries(kept));
    keepThroughReloads(KEPT_NAME, () => Object.fromEntries(this.callIDs));
  }

  add(userID: string, callID: string): void {
    this.callIDs.set(userID, callID);
  }

  find(userID: string): string | undefined {
    return this.callIDs.get(userID);
  }
}
