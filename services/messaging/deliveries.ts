import type { Database, Statement } from "../database/database.ts";
import type { Caller } from "./call.ts";

/** After a crash a few messages count as undelivered and come once more, which clients expect. */
const WRITE_DELAY_MS = 1000;

/** Keeps up to where each user's one-to-one messages have reached at least one of the user's instances. */
export class Deliveries {
  private readonly unwritten = new Map<string, number>();
  private readonly upToDateInstances = new Set<number>();
  /** Up to where each instance has everything, also what it was pushed after it had asked last. */
  private readonly confirmedPositions = new Map<number, number>();
  private readonly read: Statement<{ position: number }>;
  private readonly write: Statement;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly database: Database) {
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

  /** Call it before the database closes. */
  save(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (this.unwritten.size === 0) return;

    this.database.change(() => {
      for (const [userId, position] of this.unwritten) this.write.run(position, userId);
    });
    this.unwritten.clear();
  }

  private raise(userId: string, position: number): void {
    if (position <= this.positionOf(userId)) return;

    this.unwritten.set(userId, position);
    this.timer ??= setTimeout(() => this.save(), WRITE_DELAY_MS).unref();
  }
}
