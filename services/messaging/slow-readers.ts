import type { Connection } from "./log-ins.ts";

/** What waits for each of them takes memory. */
const MAX_SLOW_READERS = 200;

/** Those who have not read what they got. When there are too many, the one that has waited longest is cut off. */
export class SlowReaders {
  private readonly connections = new Set<Connection>();

  add(connection: Connection): void {
    this.connections.add(connection);
    if (this.connections.size <= MAX_SLOW_READERS) return;

    const [slowest] = this.connections;
    this.connections.delete(slowest);
    slowest.close();
  }

  delete(connection: Connection): void {
    this.connections.delete(connection);
  }
}
