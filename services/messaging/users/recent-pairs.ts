/** Each takes some hundred bytes. */
const MAX_PAIRS = 100_000;

/** What is remembered of one user towards another, since every message asks for it. */
export class RecentPairs<Value> {
  private readonly values = new Map<string, Value>();

  get(userId: string, otherId: string): Value | undefined {
    return this.values.get(pairKey(userId, otherId));
  }

  set(userId: string, otherId: string, value: Value): void {
    if (this.values.size >= MAX_PAIRS) this.values.clear();
    this.values.set(pairKey(userId, otherId), value);
  }

  delete(userId: string, otherId: string): void {
    this.values.delete(pairKey(userId, otherId));
  }

  clear(): void {
    this.values.clear();
  }
}

/** The length keeps apart what would read the same side by side. */
function pairKey(userId: string, otherId: string): string {
  return `${userId.length}:${userId}${otherId}`;
}
