import type { Database } from "../../database/database.ts";
import type { Command, Topic } from "../commands.ts";
import type { Deliveries } from "../deliveries.ts";

/** Answers what a user missed. */
export class OfflineMessages implements Topic {
  readonly commands: readonly Command[] = [];

  constructor(
    readonly database: Database,
    readonly deliveries: Deliveries,
  ) {}
}
