/*
 * Keeps logins as rows that are found by the hash of a random token; the token itself is handed
 * out and not written down. Changes go through database.change, and whoever calls must wait for
 * the database to save before relying on them. An expired row may stay in the table, since each
 * lookup compares the time itself.
 */
import { createHash, randomBytes } from "node:crypto";
import type { Database, Statement } from "../database/database.ts";

const TOKEN_BYTES = 32;

export interface Session {
  readonly userId: string;
  readonly token: string;
  readonly expiresAtMs: number;
}

/** Browsers that an account is logged in with. Only hashes of their tokens are stored. */
export class Sessions {
  private readonly insert: Statement;
  private readonly find: Statement<{ userId: string; expiresAtMs: number }>;
  private readonly extend: Statement;
  private readonly removeAll: Statement;
  private readonly removeExpired: Statement;

  constructor(
    private readonly database: Database,
    private readonly lifetimeMs: number,
  ) {
    this.insert = database.prepare(
      "INSERT INTO sessions (token_hash, user_id, expires_at_ms) VALUES (?, ?, ?)",
    );
    this.find = database.prepare(
      "SELECT user_id AS userId, expires_at_ms AS expiresAtMs FROM sessions WHERE token_hash = ?",
    );
    this.extend = database.prepare("UPDATE sessions SET expires_at_ms = ? WHERE token_hash = ?");
    this.removeAll = database.prepare("DELETE FROM sessions WHERE user_id = ?");
    this.removeExpired = database.prepare(
      "DELETE FROM sessions WHERE user_id = ? AND expires_at_ms <= ?",
    );
  }

  start(userId: string): Session {
    // 32 bytes become 43 characters, none of which needs escaping in a header or a form.
    const token = randomBytes(TOKEN_BYTES).toString("base64url");
    const now = Date.now();
    const expiresAtMs = now + this.lifetimeMs;
    this.database.change(() => {
      // Clears only this user's expired rows, in one change with the insert, so that both happen
      // or neither.
      this.removeExpired.run(userId, now);
      this.insert.run(hash(token), userId, expiresAtMs);
    });
    return { userId, token, expiresAtMs };
  }

  /** Answers whose token it is, or nothing for an unknown or expired one. */
  userOf(token: string): string | undefined {
    const session = this.find.get(hash(token));
    // A session is over at the very millisecond of its end, which matches the "<=" in
    // removeExpired.
    return session && session.expiresAtMs > Date.now() ? session.userId : undefined;
  }

  /** Moves the end on. The token stays: another refresh may be under way with it. */
  renew(userId: string, token: string): Session {
    // Counts from now, not from the old end: with a lifetime of 1000, a session started at 0 and
    // renewed at 400 ends at 1400.
    const expiresAtMs = Date.now() + this.lifetimeMs;
    // Touches no row if the token is unknown, so callers check it with userOf first.
    this.database.change(() => this.extend.run(expiresAtMs, hash(token)));
    return { userId, token, expiresAtMs };
  }

  endAll(userId: string): void {
    this.database.change(() => this.removeAll.run(userId));
  }
}

/**
 * Has no salt, because a lookup must get the same hash from the token alone.
 */
function hash(token: string): Buffer {
  return createHash("sha256").update(token).digest();
}
