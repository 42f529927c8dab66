const HOUR_MS = 60 * 60 * 1000;

/** How much each account may store within an hour, so that no single one fills the disk. */
export class StorageAllowance {
  private readonly taken = new Map<string, number>();
  private hourEnd = 0;

  constructor(private readonly bytesPerHour: number) {}

  /** Answers whether the account may store so many bytes more, and counts them if so. */
  take(userId: string, bytes: number): boolean {
    // By a clock that nobody sets.
    if (performance.now() >= this.hourEnd) {
      this.taken.clear();
      this.hourEnd = performance.now() + HOUR_MS;
    }

    const taken = (this.taken.get(userId) ?? 0) + bytes;
    if (taken > this.bytesPerHour) return false;

    this.taken.set(userId, taken);
    return true;
  }

  /** For what was not stored after all. */
  giveBack(userId: string, bytes: number): void {
    // The hour may have ended since.
    this.taken.set(userId, Math.max(0, (this.taken.get(userId) ?? 0) - bytes));
  }
}
