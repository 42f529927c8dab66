import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps who is on whose friend list. */
export class Friends implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
