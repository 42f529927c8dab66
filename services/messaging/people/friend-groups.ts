import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";

/** Keeps the groups into which users sort their friends. */
export class FriendGroups implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(readonly database: Database) {}
}
