import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Sends messages between two users. */
export class OneToOneMessages implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
