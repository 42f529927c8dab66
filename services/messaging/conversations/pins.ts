import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Pins conversations to the top of the list. */
export class ConversationPins implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
