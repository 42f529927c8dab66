/*
 * Hides chosen messages from the user who asks, in a conversation with one person or with a group.
 * Both commands look up the user's own conversation, turn the keys or numbers of the request into
 * stored messages and hand them to one common step. That step hides them, marks the conversation
 * as changed and tells the user's other devices.
 */
import {
  ConvModifyPushType,
  MAX_DELETED_MESSAGES,
  type CommandRequest,
  type DeleteMessagesAnswer,
  type MessagesDeletedPush,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversation, Conversations } from "../conversations/conversations.ts";
import type { ConversationList } from "../conversations/list.ts";
import { timeOf } from "../positions.ts";
import { type Check, isId, isListOf, isText } from "../../requests/request-checks.ts";
import { isMessageKey, readMessageKey } from "./message-keys.ts";
import type { NamedMessages } from "./named-messages.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/**
 * With at most 15 digits, Number keeps the value exact: 999,999,999,999,999 is below 2^53, about
 * 9,007,199,254,740,992.
 */
const SEQUENCE = /^\d{1,15}$/;

const isSequenceText: Check<string> = (value): value is string =>
  isText(value) && SEQUENCE.test(value);

const ONE_TO_ONE_FIELDS = {
  To_Account: isId,
  MsgKeyList: isListOf(isMessageKey, MAX_DELETED_MESSAGES),
};
/**
 * Only the fields that are checked can be read. The user who deletes is therefore taken from the
 * call and not from the request.
 */
type OneToOneRequest = Pick<
  CommandRequest<"openim.delete_c2c_msg_ramble">,
  keyof typeof ONE_TO_ONE_FIELDS
>;

/** Deletes messages for one user alone; everybody else keeps them. */
export class MessageDeletion implements Topic {
  readonly commands = [
    command("openim.delete_c2c_msg_ramble", ONE_TO_ONE_FIELDS, (request, call) => {
      const conversation = this.conversations.findWithPeer(call.userId, request.To_Account);
      // Without a conversation there is nothing to delete, which counts as success.
      if (!conversation) return {};
      return this.hide(conversation, this.findOneToOne(conversation, request), call);
    }),

    command(
      "group_open_http_svc.delete_group_ramble_msg_by_seq",
      { GroupId: isId, Seqs: isListOf(isSequenceText, MAX_DELETED_MESSAGES) },
      ({ GroupId, Seqs }, call) => {
        const conversation = this.conversations.withGroup(call.userId, GroupId);
        const { messages } = this.messages.numbered(conversation, Seqs.map(Number));
        return this.hide(conversation, messages, call);
      },
    ),
  ];

  constructor(
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
    private readonly namedMessages: NamedMessages,
    private readonly list: ConversationList,
  ) {}

  /** One that is not there any more is as good as deleted. */
  private findOneToOne({ chat }: Conversation, { MsgKeyList }: OneToOneRequest): StoredMessage[] {
    // Keys without a stored message are left out, so the result can be shorter than the list of
    // keys, or empty.
    return MsgKeyList.flatMap((key) => this.messages.findOneToOne(chat, readMessageKey(key)) ?? []);
  }

  private hide(
    conversation: Conversation,
    messages: readonly StoredMessage[],
    call: Call,
  ): DeleteMessagesAnswer {
    for (const message of messages) this.messages.hide(message, conversation.userId);
    // The user's other devices learn from this that the last message may be another one.
    this.conversations.change(conversation, {});
    // Nothing was found, so the other devices get no push about deleted messages and the answer
    // carries no record.
    if (messages.length === 0) return {};

    // Built after the hiding, because it carries the conversation's record, which must not show a
    // message that has just gone.
    const push = this.deletedPush(conversation, messages);
    call.pushToOwnOthers(push);
    return { SessionItem: push.RecentContactMod[0].SessionItem };
  }

  /** Tells one of the user's devices that these are gone. */
  deletedPush(conversation: Conversation, messages: readonly StoredMessage[]): MessagesDeletedPush {
    const DeletedMessages = messages.map((message) => ({
      ...this.namedMessages.identityOf(message),
      MsgTimeStamp: timeOf(message.position),
    }));
    const SessionItem = this.list.recordsOfOne(conversation);
    return {
      RecentContactMod: [
        { PushType: ConvModifyPushType.MESSAGES_DELETED, DeletedMessages, SessionItem },
      ],
    };
  }
}
