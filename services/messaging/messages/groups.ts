/*
 * Holds a database and an empty command list, so it answers no command.
 */
import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Sends messages to groups. */
export class GroupMessages implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
