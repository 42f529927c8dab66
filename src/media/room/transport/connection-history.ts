/** So many connections in a row may fail before a firewall is suspected. */
const TOLERATED_TIMEOUTS = 2;

let hasAnyConnected = false;

/** Whether any media connection of this page has ever worked. */
export function hasEverBeenConnected(): boolean {
  return hasAnyConnected;
}

/** What the page knows of its connections of one kind: they seem blocked when all fail while the service answers. */
export class ConnectionHistory {
  private readonly connected = new Set<object>();
  private timeouts = 0;
  private isReported = false;

  handleState(connection: object, isConnected: boolean): void {
    if (!isConnected) {
      this.connected.delete(connection);
      return;
    }
    this.connected.add(connection);
    this.timeouts = 0;
    this.isReported = false;
    hasAnyConnected = true;
  }

  /** Answers whether to tell of a firewall, which is told once until something connects. */
  handleTimeout(isServiceReached: boolean): boolean {
    this.timeouts++;
    const isSuspicious =
      this.timeouts > TOLERATED_TIMEOUTS && this.connected.size === 0 && isServiceReached;
    if (!isSuspicious || this.isReported) return false;

    this.isReported = true;
    return true;
  }
}
