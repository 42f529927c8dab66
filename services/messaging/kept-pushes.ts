import type { Database, Statement } from "../database/database.ts";

/** A client that leaves more unconfirmed has to log in anew, which brings it everything afresh. */
const MAX_COUNT = 1000;
const MAX_LENGTH = 1024 * 1024;

/** So much more may be under way to a client that is there, and confirms it in a moment. */
const MAX_UNDER_WAY = 8;

/** Behind every other one. */
const LAST_CHARACTER = "\u{10FFFF}";

export interface KeptItem {
  readonly position: number;
  readonly length: number;
  /** Earlier news about the same subject give way; null when each counts. */
  readonly subject: string | null;
}

interface Amount {
  count: number;
  length: number;
}

/** Keeps news for clients until they have confirmed it. */
export class KeptPushes {
  /** By instance, for those that something was kept for lately. */
  private readonly amounts = new Map<number, Amount>();
  private readonly insertItem: Statement;
  private readonly insert: Statement;
  private readonly removeSame: Statement<{ length: number }>;
  private readonly removeOne: Statement<{ length: number }>;
  private readonly removeAll: Statement;
  private readonly readAll: Statement<{ position: number; item: string }>;
  private readonly readAbout: Statement<{ position: number; item: string }>;
  private readonly readAmount: Statement<Amount>;

  constructor(private readonly database: Database) {
    this.insertItem = database.prepare("INSERT INTO kept_items (position, item) VALUES (?, ?)");
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO kept_pushes (instance_id, position, length, subject) VALUES (?, ?, ?, ?)",
    );
    const remove = "DELETE FROM kept_pushes WHERE instance_id = ?";
    this.removeSame = database.prepare(`${remove} AND subject = ? RETURNING length`);
    this.removeOne = database.prepare(`${remove} AND position = ? RETURNING length`);
    this.removeAll = database.prepare(remove);
    const read =
      "SELECT position, item FROM kept_pushes JOIN kept_items USING (position) WHERE instance_id = ?";
    this.readAll = database.prepare(`${read} ORDER BY position`);
    this.readAbout = database.prepare(`${read} AND subject BETWEEN ? AND ? AND position > ?`);
    this.readAmount = database.prepare(
      "SELECT count(*) AS count, total(length) AS length FROM kept_pushes WHERE instance_id = ?",
    );
    database.onRollback(() => this.amounts.clear());
  }

  all(instanceId: number): { position: number; item: string }[] {
    this.database.doLaterChanges();
    return this.readAll.all(instanceId);
  }

  /** Those behind a position whose subjects begin in this way. */
  about(instanceId: number, subject: string, after: number): { position: number; item: string }[] {
    this.database.doLaterChanges();
    return this.readAbout.all(instanceId, subject, subject + LAST_CHARACTER, after);
  }

  /** Stores news once for all whom it is kept for. Call it within a change. */
  addItem(position: number, item: string): void {
    this.insertItem.run(position, item);
  }

  /** Call it within a change. */
  add(instanceId: number, { position, length, subject }: KeptItem): void {
    const amount = this.amountOf(instanceId);
    if (subject !== null) subtract(amount, this.removeSame.get(instanceId, subject));
    if (this.insert.run(instanceId, position, length, subject).changes === 0) return;
    amount.count++;
    amount.length += length;
  }

  isTooMuch(instanceId: number, isConnected: boolean): boolean {
    const share = isConnected ? MAX_UNDER_WAY : 1;
    const { count, length } = this.amountOf(instanceId);
    return count > MAX_COUNT * share || length > MAX_LENGTH * share;
  }

  /** After a crash a few come once more, which clients expect. */
  removeLater(instanceId: number, position: number): void {
    this.database.changeLater(() =>
      subtract(this.amountOf(instanceId), this.removeOne.get(instanceId, position)),
    );
  }

  forget(instanceId: number): void {
    this.amounts.delete(instanceId);
    this.database.change(() => this.removeAll.run(instanceId));
  }

  private amountOf(instanceId: number): Amount {
    let amount = this.amounts.get(instanceId);
    if (!amount) {
      amount = { ...this.readAmount.get(instanceId)! };
      this.amounts.set(instanceId, amount);
    }
    return amount;
  }
}

function subtract(amount: Amount, removed: { readonly length: number } | undefined): void {
  if (!removed) return;
  amount.count--;
  amount.length -= removed.length;
}
