/*
 * Runs the messaging commands straight on a database, so a test sees the answer and the pushes of
 * a command as plain values. createTestMessaging() opens a database in memory and hands it to
 * createMessagingOn(), which creates the users and adds ask() and say() to the messaging object.
 * say() goes through ask(), so both give the same kind of outcome.
 */
import {
  ElementType,
  type AnswerBody,
  type CommandName,
  type CommandRequest,
  type PushItem,
} from "#messaging/protocol";
import { Accounts } from "../accounts/accounts.ts";
import type { Database } from "../database/database.ts";
import { openDatabaseInMemory } from "../database/open.ts";
import { createMessaging, type Messaging } from "../messaging/messaging.ts";

/** The commands over a database in memory, for tests without a network. */
export interface TestMessaging extends Messaging {
  readonly database: Database;
  /** Runs a command as a user's instance 1. */
  ask<Name extends CommandName>(
    userId: string,
    name: Name,
    body: CommandRequest<Name>,
  ): Outcome<Name>;
  /** Sends a text from one user to another. */
  say(
    from: string,
    to: string,
    text: string,
    details?: Partial<CommandRequest<"openim.sendmsg">>,
  ): Outcome<"openim.sendmsg">;
}

interface Outcome<Name extends CommandName> {
  answer: AnswerBody<Name>;
  pushes: { to: string; item: PushItem }[];
}

export function createTestMessaging(...userIds: readonly string[]): TestMessaging {
  return createMessagingOn(openDatabaseInMemory(), ...userIds);
}

/** The same over a database that exists, with new users. */
export function createMessagingOn(
  database: Database,
  ...userIds: readonly string[]
): TestMessaging {
  const messaging = createMessaging(database, new Accounts(database));
  database.change(() => {
    for (const userId of userIds) messaging.profiles.create(userId, `Nick of ${userId}`);
  });

  const ask: TestMessaging["ask"] = (userId, name, body) => {
    // The instance is fixed; a test that needs a second device of a user has to call
    // commands.run() itself.
    const { answer, pushes } = messaging.commands.run(name, body, { userId, instanceId: 1 });
    return {
      answer: answer as AnswerBody<typeof name>,
      pushes: pushes.map(({ userId: to, item }) => ({ to, item: item as PushItem })),
    };
  };

  let count = 0;
  // One count serves all senders: the first message has 1 as its sequence and its random number,
  // the next has 2, so no two share the pair by default. Details come last and replace these
  // fields.
  const say: TestMessaging["say"] = (from, to, text, details = {}) =>
    ask(from, "openim.sendmsg", {
      From_Account: from,
      To_Account: to,
      MsgSeq: ++count,
      MsgRandom: count,
      MsgClientTime: 1_700_000_000,
      MsgBody: [textElement(text)],
      ...details,
    });
  return { ...messaging, database, ask, say };
}

export function textElement(text: string) {
  return { MsgType: ElementType.MSG_TEXT, MsgContent: { Text: text } };
}

/** The texts of messages, for short expectations. */
export function textsOf(messages: readonly { MsgBody: unknown }[]): string[] {
  return messages.map(({ MsgBody }) => {
    // Looks at the first element only; a message with an empty body would throw.
    const [element] = MsgBody as ReturnType<typeof textElement>[];
    return element.MsgContent.Text;
  });
}
