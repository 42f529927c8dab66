import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Changes sent messages. */
export class MessageModification implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
