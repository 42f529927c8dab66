/*
 * Answers the commands that add, take back, list and count reactions, for one-to-one and group
 * messages alike. Both kinds of address are resolved to a stored message, whose position is the
 * key under which its reactions are kept. Changes go through add or remove, and only those that
 * really altered a row reach tell, which pushes a notice and then a new summary. Reading goes
 * through page for the users of one reaction, or summarise for many messages at once. The order
 * everywhere is that of the positions given out when reactions were added.
 */
import {
  ErrorCode,
  MAX_MESSAGES_WITH_REACTIONS,
  MAX_USERS_IN_SUMMARY,
  MAX_USERS_PER_PAGE,
  type ReactionPush,
  type ReactionRecord,
  type ReactionSummaryPush,
  type ReactionsAnswer,
  type ReactionUsersAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isListOf, isOptional, isWholeNumber } from "../../requests/request-checks.ts";
import { isMessageKey } from "./message-keys.ts";
import {
  GROUP_ADDRESS,
  type MessageAddress,
  type NamedMessages,
  ONE_TO_ONE_ADDRESS,
} from "./named-messages.ts";
import type { StoredMessage } from "./stored-messages.ts";

/** Different ones on one message. */
const MAX_REACTIONS = 50;

/**
 * A reaction has to pass the same check as an ID; which emoji or name it is doesn't matter here.
 */
const isReaction = isId;
const PAGE_FIELDS = {
  Reaction: isReaction,
  NextSeq: isWholeNumber,
  Count: isOptional(isWholeNumber),
};
/**
 * Goes with the one-to-one commands, where From_Account and To_Account are part of the message's
 * name. They don't say who is asking: Ben reacts to Anna's message with her as From_Account, and
 * handlers take the user from the call.
 */
const FOR_MESSAGE = { accountsNameMessage: true };

/**
 * The position is that of the reaction, not of the message, and serves as the mark where the next
 * page begins.
 */
interface Reacting {
  readonly userId: string;
  readonly position: number;
}

/**
 * One row per reaction on a message. The count covers all users, even when firstUsers names fewer.
 */
interface Summary {
  readonly reaction: string;
  readonly count: number;
  readonly isOwn: 0 | 1;
  /** A list as JSON. */
  readonly firstUsers: string;
}

/** Keeps who reacted to a message, and how. */
export class Reactions implements Topic {
  readonly commands = [
    command(
      "openim_msg_ext_http_svc.reaction_add",
      { ...ONE_TO_ONE_ADDRESS, Reaction: isReaction },
      (request, call) => this.add(request, request.Reaction, call),
      FOR_MESSAGE,
    ),
    command(
      "openim_msg_ext_http_svc.group_reaction_add",
      { ...GROUP_ADDRESS, Reaction: isReaction },
      (request, call) => this.add(request, request.Reaction, call),
    ),
    command(
      "openim_msg_ext_http_svc.reaction_del",
      { ...ONE_TO_ONE_ADDRESS, Reaction: isReaction },
      (request, call) => this.remove(request, request.Reaction, call),
      FOR_MESSAGE,
    ),
    command(
      "openim_msg_ext_http_svc.group_reaction_del",
      { ...GROUP_ADDRESS, Reaction: isReaction },
      (request, call) => this.remove(request, request.Reaction, call),
    ),

    command(
      "openim_msg_ext_http_svc.reaction_iterate",
      { ...ONE_TO_ONE_ADDRESS, ...PAGE_FIELDS },
      (request, { userId }) => this.page(this.messages.find(request, userId), request),
      FOR_MESSAGE,
    ),
    command(
      "openim_msg_ext_http_svc.group_reaction_iterate",
      { ...GROUP_ADDRESS, ...PAGE_FIELDS },
      (request, { userId }) => this.page(this.messages.find(request, userId), request),
    ),
    command(
      "openim_msg_ext_http_svc.reaction_multi_stat",
      {
        From_Account: isId,
        To_Account: isId,
        MsgKeyList: isListOf(isMessageKey, MAX_MESSAGES_WITH_REACTIONS),
        Count: isWholeNumber,
      },
      ({ MsgKeyList, Count, ...accounts }, { userId }) =>
        listResults(MsgKeyList, (MsgKey) => ({
          MsgKey,
          ReactionList: this.summarise({ ...accounts, MsgKey }, Count, userId),
        })),
      FOR_MESSAGE,
    ),
    command(
      "openim_msg_ext_http_svc.group_reaction_multi_stat",
      {
        GroupId: isId,
        MsgSeqList: isListOf(isWholeNumber, MAX_MESSAGES_WITH_REACTIONS),
        Count: isWholeNumber,
      },
      ({ GroupId, MsgSeqList, Count }, { userId }) =>
        listResults(MsgSeqList, (MsgSeq) => ({
          MsgSeq,
          ReactionList: this.summarise({ GroupId, MsgSeq }, Count, userId),
        })),
    ),
  ];

  private readonly insert: Statement;
  private readonly delete: Statement;
  /**
   * One row per kind of reaction, so the number of rows is the number of different reactions on
   * the message.
   */
  private readonly readCounts: Statement<{ reaction: string; count: number }>;
  private readonly readSummaries: Statement<Summary>;
  private readonly readUsers: Statement<Reacting>;

  constructor(
    database: Database,
    private readonly positions: Positions,
    private readonly messages: NamedMessages,
  ) {
    // A row that is already there is ignored rather than refused, and the number of changes tells
    // add which it was.
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO reactions (message, reaction, added_position, user_id) VALUES (?, ?, ?, ?)",
    );
    this.delete = database.prepare(
      "DELETE FROM reactions WHERE message = ? AND reaction = ? AND user_id = ?",
    );
    this.readCounts = database.prepare(
      `SELECT reaction, count(*) AS count FROM reactions WHERE message = ?
       GROUP BY reaction ORDER BY min(added_position)`,
    );
    // Asking for the users of each reaction by itself would take many times as long.
    this.readSummaries = database.prepare(
      `SELECT reaction, count(*) AS count, max(user_id = ?2) AS isOwn,
         json_group_array(user_id) FILTER (WHERE number <= ?3) AS firstUsers
       FROM (SELECT reaction, user_id, added_position,
           row_number() OVER (PARTITION BY reaction ORDER BY added_position) AS number
         FROM reactions WHERE message = ?1)
       GROUP BY reaction ORDER BY min(added_position)`,
    );
    // The position is compared with "greater than", so a page starts right after the last user of
    // the one before. Reactions taken back in between shift nobody, as an offset would. Starting
    // from 0 gives the first page.
    this.readUsers = database.prepare(
      `SELECT user_id AS userId, added_position AS position FROM reactions
       WHERE message = ? AND reaction = ? AND added_position > ? ORDER BY added_position LIMIT ?`,
    );
  }

  private add(address: MessageAddress, reaction: string, call: Call): Record<never, never> {
    // Looks the message up with the checks for writing, so that somebody muted or blocked is
    // refused here, before anything is stored.
    const message = this.messages.findToChange(address, call.userId);
    // Whoever takes a reaction back and gives it again gets a new position and moves to the end of
    // the list.
    const { changes } = this.insert.run(
      message.position,
      reaction,
      this.positions.next(),
      call.userId,
    );
    // The user had reacted like this before. Clients get a success, and nobody is told of a change
    // that didn't happen.
    if (changes === 0) return {};

    const counts = this.readCounts.all(message.position);
    // The new row is counted already, so 50 kinds pass and the 51st is refused. The refusal has to
    // undo the insert as well: a row left behind would make every later new reaction on this
    // message fail, even one of a kind already there.
    if (counts.length > MAX_REACTIONS) throw new Refusal(ErrorCode.REACTION_LIMIT);
    this.tell(message, address, { Reaction: reaction, OperateType: 1 }, call);
    return {};
  }

  /** Whoever may not write any more may still take back what is there. */
  private remove(address: MessageAddress, reaction: string, call: Call): Record<never, never> {
    // Uses the plain lookup, without the checks for writing. A message that isn't found, or a
    // reaction that the user never gave, ends in the same quiet success.
    const message = this.messages.find(address, call.userId);
    if (message && this.delete.run(message.position, reaction, call.userId).changes > 0) {
      this.tell(message, address, { Reaction: reaction, OperateType: 2 }, call);
    }
    return {};
  }

  /**
   * Has to run after the row was changed, since it reads the count and the users anew. The notice
   * says what one user did, while the summary describes the state after it.
   */
  private tell(
    message: StoredMessage,
    address: MessageAddress,
    change: Pick<ReactionPush["MsgReactionNotify"], "Reaction" | "OperateType">,
    call: Call,
  ): void {
    const identity = this.messages.identityOf(message);
    // Only group addresses have a GroupId, which decides the field under which clients look for
    // the message.
    const named = "GroupId" in address ? { GroupMsgInfo: identity } : { C2CMsgInfo: identity };
    // First, so that the user's other devices know whose reaction the summary counts.
    call.pushToOwnOthers({ MsgReactionNotify: { ...named, ...change } });

    const { Reaction } = change;
    // Nothing is found once the last user has taken the reaction back, as a group without rows
    // doesn't appear in the result.
    const count = this.readCounts
      .all(message.position)
      .find(({ reaction }) => reaction === Reaction)?.count;
    const summary = {
      Reaction,
      // Clients never drop a reaction by themselves: one that nobody holds any more is told with 0.
      Count: count ?? 0,
      Reaction_Account: this.firstUsers(message, Reaction, MAX_USERS_IN_SUMMARY),
    };
    const item: ReactionSummaryPush = {
      MsgReactionNotifyList: [{ ...named, MsgReactionSummary: [summary] }],
    };
    // The readers include the one who reacted, who thus gets the same summary as everybody else.
    for (const userId of this.messages.readersOf(message, address)) call.push(userId, item);
  }

  private page(
    message: StoredMessage | undefined,
    {
      Reaction,
      NextSeq,
      Count = MAX_USERS_PER_PAGE,
    }: { Reaction: string; NextSeq: number; Count?: number },
  ): ReactionUsersAnswer {
    // An error here, unlike in summarise: this command asks about a single message, so there is no
    // other result to give.
    if (!message) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);

    // At least 1, because an empty page would have no last user to continue from.
    const size = Math.min(Math.max(Count, 1), MAX_USERS_PER_PAGE);
    // Reads one user more than fits, to learn whether another page follows. With a size of 2 and
    // three users, three rows come back, two are answered, and NextSeq is the position of the
    // second. The next call finds one row, so NextSeq is 0.
    const users = this.readUsers.all(message.position, Reaction, NextSeq, size + 1);
    const page = users.slice(0, size);
    return {
      Reaction_Account: page.map(({ userId }) => userId),
      NextSeq: users.length > size ? page.at(-1)!.position : 0,
    };
  }

  private summarise(address: MessageAddress, userCount: number, userId: string): ReactionRecord[] {
    const message = this.messages.find(address, userId);
    // An empty list makes listResults drop the message, so one unknown name doesn't spoil the
    // answer for the others.
    if (!message) return [];

    // Unlike the size of a page this may be 0: the counts are then told without naming anybody.
    const namedCount = Math.min(Math.max(userCount, 0), MAX_USERS_IN_SUMMARY);
    return this.readSummaries
      .all(message.position, userId, namedCount)
      .map(({ reaction, count, isOwn, firstUsers }) => ({
        Reaction: reaction,
        Count: count,
        Reaction_Account: JSON.parse(firstUsers) as string[],
        ReactedByMe: isOwn,
      }));
  }

  /**
   * Starts at position 0, so these are the users who reacted earliest, the same ones that a first
   * page would name.
   */
  private firstUsers({ position }: StoredMessage, reaction: string, count: number): string[] {
    return this.readUsers.all(position, reaction, 0, count).map(({ userId }) => userId);
  }
}

/** Messages without reactions are left out. */
function listResults<Name>(
  names: readonly Name[],
  summarise: (name: Name) => ReactionsAnswer["Results"][0],
): ReactionsAnswer {
  return { Results: names.map(summarise).filter(({ ReactionList }) => ReactionList.length > 0) };
}
