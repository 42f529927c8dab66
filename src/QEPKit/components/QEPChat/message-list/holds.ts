/** Reasons to wait with something, each for a while or until it is taken back. */
export class Holds<Reason extends string> {
  private readonly reasons = new Map<Reason, ReturnType<typeof setTimeout> | undefined>();

  constructor(private readonly handleEnd: () => void) {}

  get isAny(): boolean {
    return this.reasons.size > 0;
  }

  has(reason: Reason): boolean {
    return this.reasons.has(reason);
  }

  /** Once more, the new time counts. */
  add(reason: Reason, durationMs?: number): void {
    clearTimeout(this.reasons.get(reason));
    const isLimited = durationMs !== undefined;
    this.reasons.set(
      reason,
      isLimited ? setTimeout(() => this.remove(reason), durationMs) : undefined,
    );
  }

  remove(reason: Reason): void {
    clearTimeout(this.reasons.get(reason));
    if (this.reasons.delete(reason) && !this.isAny) this.handleEnd();
  }
}
