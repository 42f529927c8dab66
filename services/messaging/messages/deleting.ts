import { MAX_DELETED_MESSAGES, type CommandRequest } from "#messaging/protocol";
import { command, type Topic } from "../commands.ts";
import type { Conversation, Conversations } from "../conversations/conversations.ts";
import { type Check, isId, isListOf, isText } from "../../requests/request-checks.ts";
import { isMessageKey, readMessageKey } from "./message-keys.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

const SEQUENCE = /^\d{1,15}$/;

const isSequenceText: Check<string> = (value): value is string =>
  isText(value) && SEQUENCE.test(value);

const ONE_TO_ONE_FIELDS = {
  To_Account: isId,
  MsgKeyList: isListOf(isMessageKey, MAX_DELETED_MESSAGES),
};
type OneToOneRequest = Pick<
  CommandRequest<"openim.delete_c2c_msg_ramble">,
  keyof typeof ONE_TO_ONE_FIELDS
>;

/** Deletes messages for one user alone; everybody else keeps them. */
export class MessageDeletion implements Topic {
  readonly commands = [
    command("openim.delete_c2c_msg_ramble", ONE_TO_ONE_FIELDS, (request, { userId }) => {
      const conversation = this.conversations.findWithPeer(userId, request.To_Account);
      if (conversation) this.hide(conversation, this.findOneToOne(conversation, request));
      return {};
    }),

    command(
      "group_open_http_svc.delete_group_ramble_msg_by_seq",
      { GroupId: isId, Seqs: isListOf(isSequenceText, MAX_DELETED_MESSAGES) },
      ({ GroupId, Seqs }, { userId }) => {
        const conversation = this.conversations.withGroup(userId, GroupId);
        this.hide(conversation, this.messages.numbered(conversation, Seqs.map(Number)).messages);
        return {};
      },
    ),
  ];

  constructor(
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
  ) {}

  /** One that is not there any more is as good as deleted. */
  private findOneToOne({ chat }: Conversation, { MsgKeyList }: OneToOneRequest): StoredMessage[] {
    return MsgKeyList.flatMap((key) => this.messages.findOneToOne(chat, readMessageKey(key)) ?? []);
  }

  private hide(conversation: Conversation, messages: readonly StoredMessage[]): void {
    for (const message of messages) this.messages.hide(message, conversation.userId);
    // The user's other devices learn from this that the last message may be another one.
    this.conversations.change(conversation, {});
  }
}
