type Step = "ice" | "dtls" | "peerConnection";

/** How long each step into the room's media took the first time. Connections that follow change nothing. */
export class ConnectionTimes {
  private readonly starts = new Map<Step, number>();
  private readonly costs = new Map<Step, number>();

  /** In milliseconds. */
  get stat(): Record<Step, number> {
    const { costs } = this;
    return {
      ice: costs.get("ice") ?? 0,
      dtls: costs.get("dtls") ?? 0,
      peerConnection: costs.get("peerConnection") ?? 0,
    };
  }

  begin(step: Step): void {
    if (!this.starts.has(step)) this.starts.set(step, performance.now());
  }

  /** Answers whether it was the first time. */
  end(step: Step): boolean {
    const start = this.starts.get(step);
    if (start === undefined || this.costs.has(step)) return false;

    this.costs.set(step, performance.now() - start);
    return true;
  }
}
