/*
 * Stores which messages of a group are pinned and tells those who can read them when that changes.
 * Both ways of taking a pin down, by request and by revoking the message, end in `unpin`. Pins are
 * stored once per group, but reading them goes through the asking user's conversation, so two
 * members can get different lists. Whether a statement changed a row decides if anybody is told.
 */
import {
  ErrorCode,
  PinOperation,
  PushEvent,
  type PinnedGroupMessagePush,
  type PinnedGroupMessagesAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { refuseMuted } from "../groups/group-rights.ts";
import type { Group, Groups } from "../groups/groups.ts";
import { timeOf } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isWholeNumber } from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import { groupRecord } from "./message-records.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/** Clients fetch all pinned messages of a group at once. */
const MAX_PINNED_MESSAGES = 100;

type PinNews = PinnedGroupMessagePush["GroupTips"][0]["MsgBody"];

/**
 * The names have to match the columns that `readAll` selects. `pinner` is whoever pinned the
 * message first.
 */
interface Pin {
  readonly sequence: number;
  readonly pinner: string;
}

/** Keeps the messages that members of a group have put above its chat, for all who can see them. */
export class PinnedMessages implements Topic {
  readonly commands = [
    command(
      "group_open_http_svc.pin_message",
      { GroupId: isId, MsgSeq: isWholeNumber },
      ({ GroupId, MsgSeq }, call) => {
        this.pin(GroupId, MsgSeq, call);
        return {};
      },
    ),
    command(
      "group_open_http_svc.unpin_message",
      { GroupId: isId, MsgSeq: isWholeNumber },
      ({ GroupId, MsgSeq }, call) => {
        // Any member who is not muted may take down a pin, no matter who set it.
        const { group, member } = this.groups.enter(GroupId, call.userId);
        refuseMuted(group, member);
        // `find` makes sure that the caller can read the message. Unlike `pin`, this doesn't ask
        // whether it has been revoked.
        this.unpin(group, this.find(GroupId, MsgSeq, call.userId), call);
        return {};
      },
    ),
    command("group_open_http_svc.get_pinned_messages", { GroupId: isId }, ({ GroupId }, call) =>
      this.list(GroupId, call.userId),
    ),
  ];

  private readonly insert: Statement;
  private readonly remove: Statement;
  private readonly readAll: Statement<Pin>;

  constructor(
    database: Database,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
  ) {
    // Relies on the table allowing a sequence only once per group. A second pin then changes no
    // row and keeps the first pinner.
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO pinned_messages (group_id, sequence, pinner) VALUES (?, ?, ?)",
    );
    this.remove = database.prepare(
      "DELETE FROM pinned_messages WHERE group_id = ? AND sequence = ?",
    );
    // Sorted by the place of the messages in the chat, not by the time of pinning.
    this.readAll = database.prepare(
      "SELECT sequence, pinner FROM pinned_messages WHERE group_id = ? ORDER BY sequence",
    );
  }

  /** Nobody wants to see above the chat that there was a message. */
  handleRevoked(group: Group, message: StoredMessage, call: Call): void {
    // Skips the checks for membership and muting that the command makes. A message that isn't
    // pinned causes no push.
    this.unpin(group, message, call);
  }

  private pin(groupId: string, sequence: number, call: Call): void {
    const { group, member } = this.groups.enter(groupId, call.userId);
    refuseMuted(group, member);
    const message = this.find(groupId, sequence, call.userId);
    // `find` can return a revoked message, so it has to be turned away here.
    if (message.revokedPosition !== null) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    // Stands before the limit, so pinning something again in a full group does nothing and is not
    // refused.
    if (this.insert.run(groupId, sequence, call.userId).changes === 0) return;
    // Counts after inserting, so the 101st pin makes 101 rows and is refused. The row must not
    // outlive the error: this needs the whole command to be undone when it throws.
    if (this.readAll.all(groupId).length > MAX_PINNED_MESSAGES) {
      throw new Refusal(ErrorCode.TOO_MANY_PINNED_MESSAGES);
    }

    // The writer may no longer be in the group and then has no name card.
    const nameCard = this.groups.memberOf(groupId, message.sender)?.nameCard ?? "";
    const sender = { ...this.profiles.senderOf(message.sender), nameCard };
    const PinnedMsg = groupRecord(message, sender, group, call.userId);
    this.tell(group, message, { OpType: PinOperation.PINNED, PinnedMsg }, call);
  }

  private unpin(group: Group, message: StoredMessage, call: Call): void {
    // Without this check a revoked message that was never pinned would send a tip to its readers.
    if (this.remove.run(group.groupId, message.sequence).changes === 0) return;

    // Names the message by its keys alone, while the tip for a new pin carries the full record.
    const SdkGroupMessageId = {
      SenderTinyId: this.profiles.senderOf(message.sender).tinyId,
      ClientTime: message.clientTime,
      Random: message.random,
      ServerTime: timeOf(message.position),
      MsgSeq: message.sequence,
    };
    this.tell(group, message, { OpType: PinOperation.UNPINNED, SdkGroupMessageId }, call);
  }

  private list(groupId: string, userId: string): PinnedGroupMessagesAnswer {
    // `numbered` gives back only what this user's conversation lets him read, and the other pins
    // are filtered out. If 3 and 8 are pinned and he can read only 8, the list holds just 8.
    const conversation = this.conversations.withGroup(userId, groupId);
    const pins = this.readAll.all(groupId);
    const sequences = pins.map(({ sequence }) => sequence);
    const { messages } = this.messages.numbered(conversation, sequences);
    const visible = new Set(messages.map(({ sequence }) => sequence));
    return {
      PinnedMsgList: pins
        .filter(({ sequence }) => visible.has(sequence))
        .map(({ sequence, pinner }) => ({ MsgSeq: sequence, Pinner_Account: pinner })),
    };
  }

  /**
   * A message that doesn't exist and one that the user can't read get the same refusal.
   */
  private find(groupId: string, sequence: number, userId: string): StoredMessage {
    const conversation = this.conversations.withGroup(userId, groupId);
    const [message] = this.messages.numbered(conversation, [sequence]).messages;
    if (!message) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    return message;
  }

  private tell(
    { groupId, type }: Group,
    message: StoredMessage,
    news: Omit<PinNews, "MsgOperatorMemberExtraInfo">,
    call: Call,
  ): void {
    // The operator is whoever made this request, so a tip about unpinning need not name the one
    // who pinned.
    const { nick, avatar } = this.profiles.senderOf(call.userId);
    const operator = { UserId: call.userId, NickName: nick, ImageUrl: avatar };
    const item: PinnedGroupMessagePush = {
      Event: PushEvent.ONLINE_GROUP_TIP,
      GroupTips: [
        {
          ToGroupId: groupId,
          GroupInfo: { GroupId: groupId, GroupType: type },
          MsgBody: { ...news, MsgOperatorMemberExtraInfo: operator },
        },
      ],
    };
    // Goes by who can read the message, not by the list of members: the tip may contain its text.
    // The one who acted is told as well.
    for (const userId of this.messages.readersOf(message, groupId)) call.push(userId, item);
  }
}
