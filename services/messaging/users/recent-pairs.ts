/** Each takes some hundred bytes. */
const MAX_PAIRS = 100_000;

/** What is remembered of one user towards another, since every message asks for it. */
export class RecentPairs<Value> {
  private readonly values = new Map<string, Map<string, Value>>();
  /** How many came since there was none. */
  private count = 0;

  get(userId: string, otherId: string): Value | undefined {
    return this.values.get(userId)?.get(otherId);
  }

  set(userId: string, otherId: string, value: Value): void {
    if (this.count >= MAX_PAIRS) this.clear();
    this.count++;
    const ofUser = this.values.get(userId);
    if (ofUser) ofUser.set(otherId, value);
    else this.values.set(userId, new Map([[otherId, value]]));
  }

  delete(userId: string, otherId: string): void {
    this.values.get(userId)?.delete(otherId);
  }

  clear(): void {
    this.values.clear();
    this.count = 0;
  }
}
