/*
 * Sets up the messaging commands over a fresh database in memory, with the given users already in
 * it. A test then calls ask, which runs one command and hands back its answer together with the
 * pushes it caused.
 */
import type { AnswerBody, CommandName, CommandRequest, PushItem } from "#messaging/protocol";
import type { Database } from "../database/database.ts";
import { openDatabaseInMemory } from "../database/open.ts";
import { createMessaging, type Messaging } from "./messaging.ts";

/** The commands over a database in memory, for tests without a network. */
export interface TestMessaging extends Messaging {
  readonly database: Database;
  /** Runs a command as a user's instance 1. */
  ask<Name extends CommandName>(
    userId: string,
    name: Name,
    body: CommandRequest<Name>,
  ): { answer: AnswerBody<Name>; pushes: { to: string; item: PushItem }[] };
}

export function createTestMessaging(...userIds: readonly string[]): TestMessaging {
  const database = openDatabaseInMemory();
  const messaging = createMessaging(database);
  // Profiles have to be created within a change. The user "anna" gets the name "Nick of anna".
  database.change(() => {
    for (const userId of userIds) messaging.profiles.create(userId, `Nick of ${userId}`);
  });

  return {
    ...messaging,
    database,
    ask<Name extends CommandName>(userId: string, name: Name, body: CommandRequest<Name>) {
      // Of each push just the receiver and the item are kept, so a limit to one instance doesn't
      // show here.
      const { answer, pushes } = messaging.commands.run(name, body, { userId, instanceId: 1 });
      return {
        answer: answer as AnswerBody<Name>,
        pushes: pushes.map(({ userId: to, item }) => ({ to, item })),
      };
    },
  };
}
