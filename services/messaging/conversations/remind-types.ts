import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps how each user wants to be told of new messages. */
export class RemindTypes implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
