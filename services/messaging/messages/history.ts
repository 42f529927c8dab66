import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Answers pages of older and newer messages. */
export class MessageHistory implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
