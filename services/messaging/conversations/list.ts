import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps each user's list of conversations. */
export class ConversationList implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
