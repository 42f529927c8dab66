import type { Database, Statement } from "../database/database.ts";
import type { Caller } from "./call.ts";
import type { Positions } from "./positions.ts";

/** Keeps up to where each user's one-to-one messages have reached at least one of the user's instances. */
export class Deliveries {
  /** After a crash a few messages count as undelivered and come once more, which clients expect. */
  private readonly unwritten = new Map<string, number>();
  private readonly upToDateInstances = new Set<number>();
  /** Up to where each instance has everything, also what it was pushed after it had asked last. */
  private readonly confirmedPositions = new Map<number, number>();
  private readonly read: Statement<{ position: number }>;
  private readonly write: Statement;

  constructor(
    private readonly database: Database,
    private readonly positions: Positions,
  ) {
    this.read = database.prepare(
      "SELECT delivered_position AS position FROM users WHERE user_id = ?",
    );
    this.write = database.prepare(
      "UPDATE users SET delivered_position = max(delivered_position, ?) WHERE user_id = ?",
    );
  }

  /** Everything up to this position has been delivered. */
  positionOf(userId: string): number {
    return this.unwritten.get(userId) ?? this.read.get(userId)?.position ?? 0;
  }

  /** The instance got the last page of offline messages: it has everything up to here. */
  handleCaughtUp({ userId, instanceId }: Caller, position: number): void {
    this.upToDateInstances.add(instanceId);
    this.raise(userId, position);
  }

  /** The instance confirmed a pushed message. That says nothing of earlier ones while it may still miss some. */
  handleConfirmed({ userId, instanceId }: Caller, position: number): void {
    if (!this.upToDateInstances.has(instanceId)) return;

    this.confirmedPositions.set(instanceId, position);
    this.raise(userId, position);
  }

  /** 0 when nothing is known. */
  confirmedPositionOf({ instanceId }: Caller): number {
    return this.confirmedPositions.get(instanceId) ?? 0;
  }

  /** The instance may have missed messages before it logged in. */
  handleLogIn({ instanceId }: Caller): void {
    this.upToDateInstances.delete(instanceId);
  }

  handleEnd({ instanceId }: Caller): void {
    this.upToDateInstances.delete(instanceId);
    this.confirmedPositions.delete(instanceId);
  }

  /** The position comes from a client. Beyond the newest it would keep later messages from the user's next log-ins. */
  private raise(userId: string, position: number): void {
    if (position <= this.positionOf(userId) || position > this.positions.newest()) return;

    if (this.unwritten.size === 0) this.database.changeLater(() => this.save());
    this.unwritten.set(userId, position);
  }

  private save(): void {
    const positions = [...this.unwritten];
    this.unwritten.clear();
    for (const [userId, position] of positions) this.write.run(position, userId);
  }
}
