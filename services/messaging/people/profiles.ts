import { AllowType, ProfileTag } from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** What every message says of its sender. */
export interface UserBrief {
  readonly userId: string;
  /** Fixed for ever; part of the identity of the user's messages. */
  readonly tinyId: string;
  readonly nick: string;
  readonly avatar: string;
}

/** Owns the profiles of everybody who can get messages. */
export class Profiles implements Topic {
  readonly commands: readonly Command[] = [];

  private readonly briefs = new Map<string, UserBrief>();
  private readonly insertUser: Statement;
  private readonly setField: Statement;
  private readonly readBrief: Statement<{ tinyId: number; nick: string; avatar: string }>;

  constructor(database: Database) {
    this.insertUser = database.prepare("INSERT INTO users (user_id) VALUES (?)");
    this.setField = database.prepare(
      "INSERT OR REPLACE INTO profile_fields (user_id, tag, value) VALUES (?, ?, ?)",
    );
    this.readBrief = database.prepare(`
      SELECT tiny_id AS tinyId,
        coalesce((SELECT value FROM profile_fields f WHERE f.user_id = u.user_id AND tag = '${ProfileTag.NICK}'), '') AS nick,
        coalesce((SELECT value FROM profile_fields f WHERE f.user_id = u.user_id AND tag = '${ProfileTag.AVATAR}'), '') AS avatar
      FROM users u WHERE user_id = ?`);
    database.onRollback(() => this.briefs.clear());
  }

  /** Makes a new user known to the messaging service. Call it within a change. */
  create(userId: string, nick: string): void {
    this.insertUser.run(userId);
    this.setField.run(userId, ProfileTag.NICK, nick);
    this.setField.run(userId, ProfileTag.AVATAR, "");
    this.setField.run(userId, ProfileTag.ALLOW_TYPE, AllowType.ALLOW_TYPE_ALLOW_ANY);
  }

  /** Answers nothing for an unknown user. */
  briefOf(userId: string): UserBrief | undefined {
    const known = this.briefs.get(userId);
    if (known) return known;

    const row = this.readBrief.get(userId);
    if (!row) return undefined;

    const brief = { userId, tinyId: String(row.tinyId), nick: row.nick, avatar: row.avatar };
    this.briefs.set(userId, brief);
    return brief;
  }
}
