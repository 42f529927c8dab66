import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps how far each user has read. */
export class ReadState implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
