/*
 * Records who has read a message and reports it to the one who wrote it. A one-to-one receipt is a
 * single time kept on the message itself, while a group message gets one row per reader in
 * `message_readers`. Confirming changes that state first and then pushes to the sender, and a
 * repeated confirmation ends quietly before the push. The sender can also ask for the numbers of
 * readers and others of a group message, or page through their names. Confirming and counting pass
 * over messages that did not ask for a receipt.
 */
import {
  ErrorCode,
  MAX_USERS_PER_PAGE,
  PushEvent,
  type CommandRequest,
  type GroupReadReceiptPush,
  type GroupReadersAnswer,
  type GroupReceiptsAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { demand } from "../groups/group-rights.ts";
import type { Group, Groups } from "../groups/groups.ts";
import { firstPositionAt, timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { NamedMessages } from "./named-messages.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

type OneToOneReceipt = CommandRequest<"openim.c2c_msg_read_receipt">["C2CMsgInfo"][0];

const isOneToOneReceipt = isRecordOf<OneToOneReceipt>({
  From_Account: isId,
  To_Account: isId,
  MsgSeq: isWholeNumber,
  MsgRandom: isWholeNumber,
  MsgTime: isWholeNumber,
  MsgClientTime: isWholeNumber,
});

const GROUP_FIELDS = {
  GroupId: isId,
  MsgSeqList: isListOf(isRecordOf({ MsgSeq: isWholeNumber })),
};

const MEMBER_FIELDS = {
  GroupId: isId,
  MsgSeq: isWholeNumber,
  Filter: isFlag,
  Cursor: isOptional(isText),
  Num: isOptional(isWholeNumber),
};
type MembersRequest = Pick<
  CommandRequest<"group_open_http_svc.get_group_msg_receipt_detail">,
  keyof typeof MEMBER_FIELDS
>;

/** Tells senders who has read a message, if they wanted to know. */
export class ReadReceipts implements Topic {
  /**
   * The handlers reach `this.services` and the statements when a command comes in, not while this
   * list is built, so it may stand above the constructor that sets them.
   */
  readonly commands = [
    command(
      "openim.c2c_msg_read_receipt",
      { Peer_Account: isId, C2CMsgInfo: isListOf(isOneToOneReceipt) },
      ({ Peer_Account: sender, C2CMsgInfo: receipts }, call) => {
        // `Peer_Account` is the one who wrote the messages, and the caller is the one who read
        // them. A receipt that fits no message is skipped without an error, so the rest of the
        // list still counts.
        for (const receipt of receipts) this.confirmOneToOne(sender, receipt, call);
        return {};
      },
    ),

    command(
      "group_open_http_svc.group_msg_receipt",
      GROUP_FIELDS,
      ({ GroupId, MsgSeqList }, call) => {
        const { group } = this.services.groups.enter(GroupId, call.userId);
        for (const { MsgSeq } of MsgSeqList) this.confirmInGroup(group, MsgSeq, call);
        return {};
      },
    ),
    command(
      "group_open_http_svc.get_group_msg_receipt",
      GROUP_FIELDS,
      ({ GroupId, MsgSeqList }, { userId }) => ({
        GroupMsgReceiptList: MsgSeqList.map(({ MsgSeq }) => this.count(GroupId, MsgSeq, userId)),
      }),
    ),
    command(
      "group_open_http_svc.get_group_msg_receipt_detail",
      MEMBER_FIELDS,
      (request, { userId }) => this.listMembers(request, userId),
    ),
  ];

  private readonly insertReader: Statement;
  private readonly countReaders: Statement<{ count: number }>;
  /**
   * The "others" are members who could have read the message and have not confirmed it.
   */
  private readonly countOthers: Statement<{ count: number }>;
  private readonly readReaders: Statement<{ userId: string }>;
  private readonly readOthers: Statement<{ userId: string }>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly groups: Groups;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
      readonly namedMessages: NamedMessages;
    },
  ) {
    const { database } = services;
    // For a reader who is already noted the insert changes no row. `confirmInGroup` relies on that
    // count to tell a first confirmation from a repeated one.
    this.insertReader = database.prepare(
      "INSERT OR IGNORE INTO message_readers (message, user_id) VALUES (?, ?)",
    );
    this.countReaders = database.prepare(
      "SELECT count(*) AS count FROM message_readers WHERE message = ?",
    );
    // Pages go on after the last user id instead of at an offset, so somebody who reads the
    // message between two requests does not shift the rows and make a name appear twice.
    this.readReaders = database.prepare(
      `SELECT user_id AS userId FROM message_readers
       WHERE message = ? AND user_id > ? ORDER BY user_id LIMIT ?`,
    );

    // Members who came later have nothing to read, and those who left never will.
    const others = `FROM group_members g JOIN messages m ON m.position = ?1
      WHERE g.group_id = ?2 AND g.joined_at <= ?3 AND g.user_id <> m.sender
        AND (m.visible_to IS NULL OR EXISTS (SELECT 1 FROM json_each(m.visible_to) WHERE value = g.user_id))
        AND NOT EXISTS (SELECT 1 FROM message_readers r WHERE r.message = ?1 AND r.user_id = g.user_id)`;
    // Both statements share the condition, so the number and the names cannot disagree about who
    // is meant. Its parameters are numbered because the position `?1` is used twice but bound
    // once; the list adds `?4` and `?5` behind them.
    this.countOthers = database.prepare(`SELECT count(*) AS count ${others}`);
    this.readOthers = database.prepare(
      `SELECT g.user_id AS userId ${others} AND g.user_id > ?4 ORDER BY g.user_id LIMIT ?5`,
    );
  }

  private confirmOneToOne(sender: string, receipt: OneToOneReceipt, call: Call): void {
    const { positions, conversations, messages, namedMessages } = this.services;
    const { MsgSeq: sequence, MsgRandom: random, MsgTime: time } = receipt;
    const conversation = conversations.findWithPeer(call.userId, sender);
    // The client knows the second of sending, not the position, so the search covers the positions
    // of that second. With `MsgTime` 1700000000 it runs from the first position of that second up
    // to, but without, the first one of 1700000001. Sequence and random number then pick the
    // message.
    const message =
      conversation &&
      messages.findOneToOne(conversation.chat, {
        sequence,
        random,
        from: firstPositionAt(time),
        to: firstPositionAt(time + 1),
      });
    // Covers a missing message as well as one without a wish for a receipt. The check of the
    // receiver keeps writers from confirming their own messages.
    if (!message?.needsReceipt || message.receiver !== call.userId) return;

    // One reading of the clock serves both the stored time and the pushed one, so they agree.
    const now = positions.now();
    // The first time stays: the update touches only a message without a receipt time, and a
    // repeated receipt therefore pushes nothing.
    if (!messages.confirmRead(message, now)) return;
    // Here `Peer_Account` is the reader, the other way round than in the request, because the push
    // is seen from the writer's side.
    call.push(sender, {
      C2cMsgInfo: [namedMessages.identityOf(message)],
      PeerReadTime: now,
      Peer_Account: call.userId,
    });
  }

  private confirmInGroup(group: Group, sequence: number, call: Call): void {
    const { namedMessages } = this.services;
    const message = namedMessages.find({ GroupId: group.groupId, MsgSeq: sequence }, call.userId);
    // Senders do not count as readers of their own messages, just as the condition for the others
    // leaves them out.
    if (!message?.needsReceipt || message.sender === call.userId) return;
    // The row has to be written before the counting below, or the pushed numbers would lack this
    // reader. If Anna writes to Ben and Carl and Ben confirms, she is told 1 read and 1 unread.
    if (this.insertReader.run(message.position, call.userId).changes === 0) return;

    const receipt = {
      ...namedMessages.identityOf(message),
      ...this.countsOf(message, group.groupId),
    };
    const item: GroupReadReceiptPush = {
      Event: PushEvent.GROUP_NOTICE,
      GroupTips: [
        {
          ToGroupId: group.groupId,
          GroupInfo: { GroupId: group.groupId, GroupType: group.type },
          MsgBody: { GroupMsgReceiptList: [receipt] },
        },
      ],
    };
    call.push(message.sender, item);
  }

  private count(
    groupId: string,
    sequence: number,
    userId: string,
  ): GroupReceiptsAnswer["GroupMsgReceiptList"][0] {
    const message = this.services.namedMessages.find(
      { GroupId: groupId, MsgSeq: sequence },
      userId,
    );
    // A message of somebody else gets the same answer as one that does not exist. It is an entry
    // with a code rather than a refusal, so one bad number does not spoil the answer for the
    // others.
    if (!message?.needsReceipt || message.sender !== userId) {
      return { Code: ErrorCode.MESSAGE_NOT_FOUND, MsgSeq: sequence, ReadNum: 0, UnreadNum: 0 };
    }
    return { Code: 0, MsgSeq: sequence, ...this.countsOf(message, groupId) };
  }

  private countsOf({ position }: StoredMessage, groupId: string) {
    // The readers are counted without a look at the present members, the others with one. The two
    // numbers therefore need not add up to the size of the group.
    return {
      ReadNum: this.countReaders.get(position)!.count,
      UnreadNum: this.countOthers.get(position, groupId, timeOf(position))!.count,
    };
  }

  /** Who has read a message is told to nobody but its sender. */
  private listMembers(request: MembersRequest, userId: string): GroupReadersAnswer {
    const { GroupId, Filter, Cursor = "", Num = MAX_USERS_PER_PAGE } = request;
    const message = this.services.namedMessages.find(request, userId);
    if (!message) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    // Comes after the check for existence: whoever can find the message but did not write it is
    // refused here.
    demand(message.sender === userId);

    const { position } = message;
    // Keeps the page between 1 and the maximum. With a size of 0 there could be a next page but no
    // last name to make its cursor from.
    const size = Math.min(Math.max(Num, 1), MAX_USERS_PER_PAGE);
    // One row more than the page holds shows whether anything follows. With a size of 2 and the
    // rows ben, carl, dora, the answer names ben and carl, `IsFinish` is 0 and the cursor is
    // "carl", so the next page begins with dora.
    const found =
      Filter === 0
        ? this.readReaders.all(position, Cursor, size + 1)
        : this.readOthers.all(position, GroupId, timeOf(position), Cursor, size + 1);
    const userIds = found.slice(0, size).map((found) => found.userId);
    const isComplete = found.length <= size;
    return {
      Cursor: isComplete ? "" : userIds.at(-1)!,
      IsFinish: isComplete ? 1 : 0,
      ...(Filter === 0
        ? { ReadList: userIds.map((Read_Account) => ({ Read_Account })) }
        : { UnreadList: userIds.map((Unread_Account) => ({ Unread_Account })) }),
    };
  }
}
