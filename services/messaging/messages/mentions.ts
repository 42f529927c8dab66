/*
 * Remembers mentions per user as database rows and turns those rows into the notices that clients
 * receive. `add` writes a row and returns the push for it, while `openSince` builds the same kind
 * of notice from stored rows for somebody who was away. A row goes either when the user's client
 * clears it with `openim.deletemsg` or when `handleRevoked` is called for its message. Both ways
 * delete by client sequence and random, the pair that a notice carries beside its record.
 */
import {
  PushEvent,
  type MentionPush,
  type MentionRecord,
  type MentionType,
  type OpenMention,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import {
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { StoredMessage } from "./stored-messages.ts";

interface StoredMention {
  readonly groupId: string;
  readonly messageSequence: number;
  readonly sender: string;
  readonly types: string;
  readonly random: number;
  readonly clientSequence: number;
}

/** Keeps who was mentioned in which group until they have seen it. */
export class Mentions implements Topic {
  /**
   * The handler reaches for the statements only when a request comes in, so it doesn't matter that
   * the constructor prepares them after this field is set.
   */
  readonly commands = [
    command(
      "openim.deletemsg",
      {
        DelMsgList: isListOf(
          isRecordOf({
            GroupId: isId,
            MsgSeq: isOptional(isWholeNumber),
            MsgRandom: isOptional(isWholeNumber),
          }),
        ),
      },
      ({ DelMsgList: notices }, { userId }) => {
        for (const { GroupId, MsgSeq, MsgRandom } of notices) {
          // A notice with neither number clears the whole group. With one of them the other counts
          // as 0: `MsgSeq: 5` alone removes only rows with client sequence 5 and random 0. MsgSeq
          // is compared with the client sequence here, not with the message's sequence in the
          // group.
          if (MsgSeq === undefined && MsgRandom === undefined) this.removeAll.run(userId, GroupId);
          else this.remove.run(userId, GroupId, MsgSeq ?? 0, MsgRandom ?? 0);
        }
        return {};
      },
    ),
  ];

  private readonly insert: Statement;
  private readonly remove: Statement;
  private readonly removeAll: Statement;
  private readonly readOpen: Statement<StoredMention>;

  constructor(database: Database) {
    this.insert = database.prepare(
      `INSERT INTO mentions (user_id, position, group_id, message_sequence, sender, types, random, client_sequence)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    );
    this.remove = database.prepare(
      "DELETE FROM mentions WHERE user_id = ? AND group_id = ? AND client_sequence = ? AND random = ?",
    );
    this.removeAll = database.prepare("DELETE FROM mentions WHERE user_id = ? AND group_id = ?");
    // The position itself is excluded, so a caller can pass the last one it has handled without
    // getting that mention again.
    this.readOpen = database.prepare(
      `SELECT group_id AS groupId, message_sequence AS messageSequence, sender, types, random,
         client_sequence AS clientSequence
       FROM mentions WHERE user_id = ? AND position > ? ORDER BY position`,
    );
  }

  /** Keeps a mention and answers what tells of it. Call it within a change. */
  add(
    userId: string,
    groupId: string,
    { position, sequence, sender, random, clientSequence }: StoredMessage,
    types: readonly MentionType[],
  ): MentionPush {
    // Shaped like a row from `readOpen`, so that a fresh push and a later replay go through the
    // same two helpers. A missing client sequence is stored as 0.
    const mention: StoredMention = {
      groupId,
      messageSequence: sequence,
      sender,
      types: JSON.stringify(types),
      random,
      clientSequence: clientSequence ?? 0,
    };
    this.insert.run(
      userId,
      position,
      groupId,
      sequence,
      sender,
      mention.types,
      random,
      mention.clientSequence,
    );
    return {
      Event: PushEvent.MENTION,
      GroupTips: [{ GroupAtTips: mentionRecord(mention), ...noticeName(mention) }],
    };
  }

  /** Whoever was mentioned by a message that is gone needn't look for it. Call it within a change. */
  handleRevoked(userId: string, groupId: string, { clientSequence, random }: StoredMessage): void {
    // Needs the same fallback to 0 as `add`, else the row of a message without a client sequence
    // would never match.
    this.remove.run(userId, groupId, clientSequence ?? 0, random);
  }

  /** What came after a position and was not cleared, as the offline messages carry it. */
  openSince(userId: string, position: number): OpenMention[] {
    return this.readOpen.all(userId, position).map((mention) => ({
      Event: PushEvent.MENTION,
      GroupTips: [{ MsgBody: mentionRecord(mention), ...noticeName(mention) }],
    }));
  }
}

function mentionRecord({ sender, groupId, messageSequence, types }: StoredMention): MentionRecord {
  return {
    From_Account: sender,
    GroupId: groupId,
    MsgSeq: messageSequence,
    GroupAtType: JSON.parse(types) as MentionType[],
  };
}

function noticeName({ random, clientSequence }: StoredMention) {
  return { MsgRandom: random, ClientSeq: clientSequence };
}
