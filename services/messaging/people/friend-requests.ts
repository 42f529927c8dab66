import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps friend requests until they are answered. */
export class FriendRequests implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
