import {
  ErrorCode,
  type C2cMessageAddress,
  type GroupMessageAddress,
  type MessageIdentity,
} from "#messaging/protocol";
import type { Conversations } from "../conversations/conversations.ts";
import type { TalkPermissions } from "../friends/talk-permissions.ts";
import { refuseMuted } from "../groups/group-rights.ts";
import type { Groups } from "../groups/groups.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isWholeNumber } from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import { isMessageKey, readMessageKey } from "./message-keys.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/** How requests about a single message name it. */
export type MessageAddress = C2cMessageAddress | GroupMessageAddress;

export const ONE_TO_ONE_ADDRESS = { From_Account: isId, To_Account: isId, MsgKey: isMessageKey };
export const GROUP_ADDRESS = { GroupId: isId, MsgSeq: isWholeNumber };

/** Finds the messages that requests are about, for those who may read them. */
export class NamedMessages {
  constructor(
    private readonly profiles: Profiles,
    private readonly permissions: TalkPermissions,
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
  ) {}

  /** Refuses strangers to the chat. Answers nothing when it has no such message, or not for this user. */
  find(address: MessageAddress, userId: string): StoredMessage | undefined {
    if ("GroupId" in address) {
      const conversation = this.conversations.withGroup(userId, address.GroupId);
      return this.messages.numbered(conversation, [address.MsgSeq]).messages[0];
    }
    const conversation = this.conversations.findWithPeer(userId, peerOf(address, userId));
    return (
      conversation && this.messages.findOneToOne(conversation.chat, readMessageKey(address.MsgKey))
    );
  }

  /** For whoever adds something that the others get to see: that takes the right to write to them. */
  findToChange(address: MessageAddress, userId: string): StoredMessage {
    if ("GroupId" in address) {
      const { group, member } = this.groups.enter(address.GroupId, userId);
      refuseMuted(group, member);
    } else this.permissions.checkMessage(userId, peerOf(address, userId));

    const message = this.find(address, userId);
    if (!message || message.revokedPosition !== null) {
      throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    }
    return message;
  }

  /** Everybody who can see the message. */
  readersOf(message: StoredMessage, address: MessageAddress): string[] {
    return "GroupId" in address
      ? this.messages.readersOf(message, address.GroupId)
      : [...new Set([message.sender, message.receiver!])];
  }

  /** What clients make the message's ID of. */
  identityOf({ sender, clientTime, random }: StoredMessage): Required<MessageIdentity> {
    return {
      TinyId: this.profiles.senderOf(sender).tinyId,
      MsgClientTime: clientTime,
      MsgRandom: random,
    };
  }
}

/** Sender and receiver are those of the message; whoever asks is one of the two. */
function peerOf(
  { From_Account: sender, To_Account: receiver }: C2cMessageAddress,
  userId: string,
): string {
  if (sender === userId) return receiver;
  if (receiver === userId) return sender;
  throw new Refusal(ErrorCode.FOREIGN_ACCOUNT);
}
