/*
 * Answers pages of stored messages for one-to-one conversations and groups, and lets a user clear
 * a conversation for himself. Both kinds of page come from the message store, which reads from a
 * bound and reports whether more follows and, where it matters, how far it got. Each answer turns
 * that into the bound for the next request. Clearing moves a mark on the user's conversation, and
 * the pages are read through that conversation.
 */
import {
  HistoryDirection,
  type C2cHistoryAnswer,
  type CommandRequest,
  type GroupHistoryAnswer,
} from "#messaging/protocol";
import { command, type Topic } from "../commands.ts";
import {
  clearedPush,
  isConversationKind,
  type Conversation,
  type Conversations,
} from "../conversations/conversations.ts";
import type { Groups } from "../groups/groups.ts";
import type { Profiles } from "../users/profiles.ts";
import { firstPositionAt, timeOf, type Positions } from "../positions.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOptional,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import { asSeenBy, groupRecord, oneToOneRecord } from "./message-records.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

const MAX_PAGE_SIZE = 100;

const ONE_TO_ONE_FIELDS = {
  Peer_Account: isId,
  MaxCnt: isWholeNumber,
  LastMsgTime: isWholeNumber,
  MsgKey: isText,
  GetDirection: isOptional(isFlag),
};
type OneToOneRequest = Pick<CommandRequest<"openim.getroammsg">, keyof typeof ONE_TO_ONE_FIELDS>;

/**
 * The list of numbers is capped here because groupPage applies its page size to the other way of
 * reading alone.
 */
const GROUP_FIELDS = {
  GroupId: isId,
  TopicId: isOptional(isId),
  ReqMsgNumber: isWholeNumber,
  ReqMsgSeq: isOptional(isWholeNumber),
  ReqMsgSeqList: isOptional(isListOf(isWholeNumber, MAX_PAGE_SIZE)),
};
type GroupRequest = Pick<
  CommandRequest<"group_open_http_svc.group_msg_get">,
  keyof typeof GROUP_FIELDS
>;

/** Answers older messages page by page, and clears them for one user alone. */
export class MessageHistory implements Topic {
  readonly commands = [
    command("openim.getroammsg", ONE_TO_ONE_FIELDS, (request, { userId }) => {
      const conversation = this.conversations.findWithPeer(userId, request.Peer_Account);
      return this.oneToOnePage(request, conversation);
    }),

    command("group_open_http_svc.group_msg_get", GROUP_FIELDS, (request, { userId }) =>
      this.groupPage(request, userId),
    ),

    command(
      "recentcontact.clear_msg",
      { Type: isConversationKind, To_Account: isOptional(isId), ToGroupid: isOptional(isId) },
      (request, call) => {
        const conversation = this.conversations.named(call.userId, request);
        // No message is deleted: the mark is set to the newest position, and the other side keeps
        // its own view.
        this.conversations.change(conversation, { clearedPosition: this.positions.newest() });
        call.pushToOwnOthers(clearedPush([request], 1));
        return {};
      },
    ),
  ];

  constructor(
    private readonly positions: Positions,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
  ) {}

  /**
   * Without a conversation the answer is an empty, complete page, and the record mapping with its
   * non-null assertion never runs.
   */
  private oneToOnePage(request: OneToOneRequest, conversation?: Conversation): C2cHistoryAnswer {
    const { messages, hasMore, end } = conversation
      ? this.readOneToOne(request, conversation)
      : { messages: [], hasMore: false };
    const page = [...messages];
    // Must be taken before the page is reversed. Reading back, the store gives 9, 8, 7, 6: the
    // farthest is 6, whose position becomes the next key, and the answer lists 6, 7, 8, 9. An
    // empty page without an end hands the caller's key and time back unchanged.
    const farthest = end ?? page.at(-1);
    if (request.GetDirection !== HistoryDirection.NEWER) page.reverse();

    return {
      MsgList: page.map((message) =>
        oneToOneRecord(
          asSeenBy(conversation!.userId, message),
          this.profiles.senderOf(message.sender),
        ),
      ),
      Complete: hasMore ? 0 : 1,
      MsgKey: farthest ? String(farthest.position) : request.MsgKey,
      LastMsgTime: farthest ? timeOf(farthest.position) : request.LastMsgTime,
    };
  }

  /** A key names the message that the last page ended with; a time alone includes its whole second. */
  private readOneToOne(
    { GetDirection, LastMsgTime: time, MsgKey, MaxCnt }: OneToOneRequest,
    conversation: Conversation,
  ): ReturnType<StoredMessages["older"]> {
    const limit = pageSize(MaxCnt);
    const key = Number(MsgKey);
    // Number("") is 0, so an empty key needs a test of its own. A key that is no whole number
    // falls back to the time.
    const hasKey = MsgKey !== "" && Number.isSafeInteger(key);
    if (GetDirection === HistoryDirection.NEWER) {
      // The bound itself is left out, so one is taken off to include the first position of the
      // second. A key needs no such step, as its message was on the last page.
      return this.messages.newer(conversation, hasKey ? key : firstPositionAt(time) - 1, limit);
    }
    // Time 0 starts at the newest. For any other time the bound is the start of the next second,
    // which keeps the named second on the page.
    const before = time === 0 ? Number.MAX_SAFE_INTEGER : firstPositionAt(time + 1);
    return this.messages.older(conversation, hasKey ? key : before, limit);
  }

  private groupPage(request: GroupRequest, userId: string): GroupHistoryAnswer {
    const { group } = this.groups.enter(request.TopicId ?? request.GroupId, userId);
    const conversation = this.conversations.withGroup(userId, group.groupId);
    const { ReqMsgSeqList: sequences } = request;
    const limit = pageSize(request.ReqMsgNumber);
    // A ReqMsgSeq that is missing or 0 starts at the newest message.
    const upTo = this.messages.newestUpToSequence(
      group.chat,
      request.ReqMsgSeq || Number.MAX_SAFE_INTEGER,
    );
    const found = sequences?.length
      ? this.messages.numbered(conversation, sequences)
      : this.messages.older(conversation, upTo.position + 1, limit);
    // Where the store names no end of its own, the last message of the page is the end.
    const { messages: page, hasMore, end = page.at(-1) } = found;

    // An end at number 57 makes 56 the next one to ask for; without an end it is 0. Callers must
    // stop at IsFinished 2, since asking for 0 starts at the newest again. Requests for listed
    // numbers get no invisible ones, as the gaps between them are the caller's choice.
    return {
      RspMsgList: page.map((message) => {
        // For a sender whom the group no longer has as a member there is no name card, and the
        // field stays empty.
        const nameCard = this.groups.memberOf(group.groupId, message.sender)?.nameCard ?? "";
        const sender = { ...this.profiles.senderOf(message.sender), nameCard };
        return groupRecord(message, sender, group, userId);
      }),
      NextReqMsgSeq: (end?.sequence ?? 1) - 1,
      IsFinished: hasMore ? 1 : 2,
      InvisibleMsgSeq:
        end && !sequences?.length ? missingSequences(page, end.sequence, upTo.sequence) : [],
    };
  }
}

/**
 * Wishes of 0 or -1 become 1, and 500 becomes 100.
 */
function pageSize(wanted: number): number {
  return Math.min(Math.max(wanted, 1), MAX_PAGE_SIZE);
}

/** The numbers between two that are not on the page, since this user may not see them. */
function missingSequences(
  page: readonly StoredMessage[],
  lowest: number,
  highest: number,
): number[] {
  // Both ends count. With 12, 10 and 9 on the page, a lowest of 9 and a highest of 12, the result
  // is 11. If the store's end lies below the last visible message, the hidden numbers down to it
  // are included.
  const visible = new Set(page.map(({ sequence }) => sequence));
  const missing: number[] = [];
  for (let sequence = lowest; sequence <= highest; sequence++) {
    if (!visible.has(sequence)) missing.push(sequence);
  }
  return missing;
}
