import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps who wants nothing from whom. */
export class Blacklist implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
