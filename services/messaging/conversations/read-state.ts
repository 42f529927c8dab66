/*
 * Moves the read positions of conversations forward and spreads the news. All commands that report
 * reading end in `read`, which refuses to go back and answers whether anything changed; pushes
 * about single conversations depend on that answer. In one-to-one chats the peer is told as well,
 * unless the reader wants no receipt. Clients name times or sequences, and these are first turned
 * into the position of a stored message.
 */
import {
  ErrorCode,
  PushEvent,
  type C2cReadPosition,
  type CommandRequest,
  type GroupReadPosition,
  type PeerReadPush,
  type ReadAllMessagesAnswer,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Groups } from "../groups/groups.ts";
import type { StoredMessages } from "../messages/stored-messages.ts";
import { firstPositionAt, orderOf, timeOf } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { Conversation, Conversations } from "./conversations.ts";

/**
 * As READ_ALL_FIELDS also gives ReadAllRequest its fields, a field that isn't checked here can't
 * be used in readAll.
 */
const READ_ALL_FIELDS = {
  C2CReadAllMsg: isFlag,
  GroupReadInfo: isOptional(isListOf(isRecordOf({ GroupId: isId, MsgSeq: isWholeNumber }))),
};
type ReadAllRequest = Pick<
  CommandRequest<"openim.read_all_unread_msg">,
  keyof typeof READ_ALL_FIELDS
>;

/** Keeps how far everybody has read, and tells the writers. */
export class ReadState implements Topic {
  readonly commands = [
    command(
      "openim.msgreaded",
      {
        C2CMsgReaded: isRecordOf({
          C2CMsgReadedItem: isListOf(
            isRecordOf({
              To_Account: isId,
              LastedMsgTime: isWholeNumber,
              Receipt: isOptional(isFlag),
            }),
          ),
        }),
      },
      ({ C2CMsgReaded }, call) => {
        // A missing Receipt counts as wanted, only 0 declines it. Peers without a conversation
        // yield undefined, which flatMap drops, so the answer may be shorter than the request.
        return {
          UinPairReadArray: C2CMsgReaded.C2CMsgReadedItem.flatMap(
            ({ To_Account, LastedMsgTime, Receipt }) =>
              this.readOneToOne(To_Account, LastedMsgTime, Receipt !== 0, call) ?? [],
          ),
        };
      },
    ),

    command(
      "group_open_http_svc.msg_read_report",
      { GroupId: isId, TopicId: isOptional(isId), MsgReadedSeq: isWholeNumber },
      (request, call) => {
        // A topic is read in place of its group: from here on its ID stands wherever a group ID is
        // needed.
        const groupId = request.TopicId ?? request.GroupId;
        const read = this.readGroup(groupId, request.MsgReadedSeq, call);
        const { group } = this.groups.enter(groupId, call.userId);
        // A report that moved nothing, such as a repeated one, is answered but not pushed.
        if (read) {
          call.pushToOwnOthers({
            Event: PushEvent.GROUP_NOTICE,
            GroupTips: [
              {
                GroupInfo: { GroupId: groupId, GroupType: group.type },
                MsgBody: { GroupReadInfoArray: [read] },
              },
            ],
          });
        }
        return {};
      },
    ),

    command("openim.read_all_unread_msg", READ_ALL_FIELDS, (request, call) =>
      this.readAll(request, call),
    ),

    command("openim.get_peer_read_time", { To_Account: isListOf(isId) }, (request, { userId }) => ({
      ReadTime: request.To_Account.map((peerId) => this.conversations.readTimeOf(peerId, userId)),
    })),
  ];

  constructor(
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
  ) {}

  /**
   * The time may stem from the client's own clock: what comes later than this request stays unread all the same. Answers
   * how far the conversation is read.
   */
  private readOneToOne(
    peerId: string,
    time: number,
    isPeerTold: boolean,
    call: Call,
  ): C2cReadPosition | undefined {
    const conversation = this.conversations.findWithPeer(call.userId, peerId);
    if (!conversation) return undefined;

    // The client names whole seconds, so the bound is the start of the next one. For time 1700 it
    // is the first position of 1701, and everything written during 1700 counts as read.
    const newest = this.messages.newestOf(conversation.chat, firstPositionAt(time + 1));
    // The client learns the position already held, which may be further than the one it reported.
    if (!this.read(conversation, newest.position, isPeerTold)) {
      return readPosition(peerId, conversation.readPosition);
    }

    const read = readPosition(peerId, newest.position);
    // Without a receipt the peer hears nothing, but the reader's own instances still do.
    if (isPeerTold) this.tellPeer(peerId, read.LastReadTime, call);
    call.pushToOwnOthers({
      C2cNotifyMsgArray: [
        {
          ReadC2cMsgNotify: {
            UinPairReadArray: [read],
          },
        },
      ],
    });
    return read;
  }

  private readGroup(groupId: string, sequence: number, call: Call): GroupReadPosition | undefined {
    const conversation = this.conversations.withGroup(call.userId, groupId);
    const newest = this.messages.newestUpToSequence(conversation.chat, sequence);
    if (!this.read(conversation, newest.position)) return undefined;
    // Carries the sequence of the message found, not the one the client asked for.
    return { GroupId: groupId, LastReadMsgSeq: newest.sequence };
  }

  private readAll(request: ReadAllRequest, call: Call): ReadAllMessagesAnswer {
    const { C2CReadAllMsg, GroupReadInfo: groups = [] } = request;
    if (C2CReadAllMsg === 1) this.readAllOneToOne(call);

    // Two lists with different purposes: `positions` holds the groups whose position moved, for
    // the push, while `results` has an entry for every group asked about, including refused ones.
    const positions: GroupReadPosition[] = [];
    const results = groups.map(({ GroupId, MsgSeq }) => {
      try {
        const read = this.readGroup(GroupId, MsgSeq, call);
        if (read) positions.push(read);
        return { GroupId, MsgSeq, RetCode: ErrorCode.OK as number };
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return { GroupId, MsgSeq, RetCode: error.code };
      }
    });

    // A single push covers all chats, which is why readAllOneToOne tells the peers but not the
    // user's own instances.
    call.pushToOwnOthers({ C2CReadAllMsg, GroupReadInfoArray: positions });
    return { C2CReadAllMsg, GroupReadInfoArray: results };
  }

  private readAllOneToOne(call: Call): void {
    for (const conversation of this.conversations.allWithPeers(call.userId)) {
      const newest = this.messages.newestOf(conversation.chat);
      if (this.read(conversation, newest.position)) {
        this.tellPeer(conversation.target, timeOf(newest.position), call);
      }
    }
  }

  /** Answers whether there was anything to read. */
  private read(conversation: Conversation, position: number, isPeerTold = true): boolean {
    // Read positions never go back. A late report from a slower device, say 50 after 80, changes
    // nothing.
    if (position <= conversation.readPosition) return false;

    // Keeps apart how far the user has read and how far the peer may know. Reading from 50 to 80
    // without a receipt leaves the told position at 50; the next reading with one moves both.
    const toldReadPosition = isPeerTold ? position : conversation.toldReadPosition;
    this.conversations.change(conversation, { readPosition: position, toldReadPosition });
    return true;
  }

  private tellPeer(peerId: string, readTime: number, call: Call): void {
    // In a chat with oneself, reader and writer are the same, and there is nobody to tell.
    if (peerId === call.userId) return;

    // The reader is named as To_Account, because seen from the peer it is he who the chat is with.
    const item: PeerReadPush = {
      C2cNotifyMsgArray: [
        {
          C2cReadedReceipt: {
            To_Account: call.userId,
            UinPairReadArray: [{ LastReadTime: readTime }],
          },
        },
      ],
    };
    call.push(peerId, item);
  }
}

/**
 * Time and order are both taken from one position: the time alone can't tell messages of the same
 * second apart.
 */
function readPosition(peerId: string, position: number): C2cReadPosition {
  return {
    From_Account: peerId,
    LastReadTime: timeOf(position),
    LastReadOrder: orderOf(position),
  };
}
