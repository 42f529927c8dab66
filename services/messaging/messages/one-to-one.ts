/*
 * Takes a message from one user to another: it checks whether the sender may write, stores the
 * message once, and pushes it to the receiver and to the sender's other devices. `send` decides
 * between a new message, a repeated one and a refusal, and `sendNew` does the storing and pushing.
 * The position given to a message ties the parts together, since the time and order in the answer
 * are derived from it. Messages with a lifetime of 0 branch off before storing and are only
 * pushed.
 */
import {
  ConversationKind,
  ErrorCode,
  RemindTypeNumber,
  type C2cMessageRecord,
  type CommandRequest,
  type NewC2cMessagePush,
  type SendMessageAnswer,
} from "#messaging/protocol";
import type { Call, PushOptions } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversation, Conversations } from "../conversations/conversations.ts";
import type { Profiles } from "../users/profiles.ts";
import type { TalkPermissions } from "../friends/talk-permissions.ts";
import { orderOf, timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isFlag, isId, isOneOf, isOptional, isWholeNumber } from "../../requests/request-checks.ts";
import type { Invitations } from "./invitations.ts";
import { oneToOneRecord, syncRecord } from "./message-records.ts";
import { flag, SEND_CHECKS, sentContent } from "./message-content.ts";
import type { Quotes } from "./quotes.ts";
import type { RepeatedMessages } from "./repeated-messages.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/**
 * `SendRequest` is derived from these keys, so the code below can read only fields that have a
 * check here. `MsgLifeTime` is either missing or 0.
 */
export const ONE_TO_ONE_SEND_FIELDS = {
  ...SEND_CHECKS,
  To_Account: isId,
  MsgSeq: isWholeNumber,
  MsgRandom: isWholeNumber,
  MsgLifeTime: isOptional(isOneOf(0)),
  IsNeedReadReceipt: isOptional(isFlag),
};

type SendRequest = Pick<CommandRequest<"openim.sendmsg">, keyof typeof ONE_TO_ONE_SEND_FIELDS>;

/** Sends messages between two users. */
export class OneToOneMessages implements Topic {
  readonly commands = [
    command("openim.sendmsg", ONE_TO_ONE_SEND_FIELDS, (request, call) => this.send(request, call), {
      changesAtOnce: true,
    }),
  ];

  constructor(
    private readonly services: {
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly permissions: TalkPermissions;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
      readonly invitations: Invitations;
      readonly repeated: RepeatedMessages;
      readonly quotes: Quotes;
    },
  ) {}

  /** What is repeated has arrived, even if its sender may no longer write. It is looked for only then: that takes time. */
  send(request: SendRequest, call: Call): SendMessageAnswer {
    // Without a chat there can't be an earlier message, so `findEarlier` is skipped then.
    const chat = this.services.conversations.findWithPeer(call.userId, request.To_Account)?.chat;
    const refusal = this.findRefusal(request, chat, call.userId);
    const answer = refusal ? undefined : this.sendNew(request, call);
    if (answer) return answer;

    const earlier = chat === undefined ? undefined : this.findEarlier(request, chat, call);
    // Without a refusal this point is reached only because `messages.add` found the message
    // already there. The assertion therefore needs `add` and `findEarlier` to agree on what a
    // repeat is.
    if (!earlier) throw refusal!;
    return answerOf(earlier);
  }

  /** Nothing for a message that is here already. */
  private sendNew(request: SendRequest, call: Call): SendMessageAnswer | undefined {
    const { positions, conversations, messages, quotes } = this.services;
    // Comes before the conversation is fetched, because content can still be refused here, for
    // example when the text is too long. In the other order a refused message would leave a chat
    // behind.
    const content = sentContent(request);
    // Nothing is refused from here on: what begins a chat stays.
    const receiving = conversations.withPeer(request.To_Account, call.userId);
    const attached = request.CloudCustomData ?? "";
    // What `check` returns is stored, not the string from the request.
    const cloudData = quotes.check(attached, call.userId, receiving.chat);
    const position = positions.next();
    const message = newMessage(request, content, cloudData, position, call.userId, receiving.chat);
    // Has to come before `add`, as this message must not be stored. A repeat is therefore not
    // recognised and is delivered again.
    if (request.MsgLifeTime === 0) {
      return this.deliverOnly(this.recordOf(message, request), receiving, call);
    }

    // Nothing may be pushed before this line, or a repeated message would reach the devices twice.
    if (!messages.add(message)) return undefined;

    const record = this.recordOf(message, request);
    this.tellReceiver(receiving, { C2cMsgArray: [record] }, call, { position });
    call.pushToOwnOthers({ C2cMsgArray: [syncRecord(record)] }, { position });
    return answerOf(message);
  }

  /**
   * The client's sequence is not part of the search: two requests with the same client time and
   * random number in this chat, to the same receiver, count as one message.
   */
  private findEarlier(request: SendRequest, chat: number, call: Call): StoredMessage | undefined {
    const { MsgClientTime: clientTime, MsgRandom: random, To_Account: target } = request;
    const kind = ConversationKind.C2C;
    return this.services.repeated.find({ kind, target, chat, clientTime, random }, call);
  }

  private findRefusal(
    request: SendRequest,
    chat: number | undefined,
    sender: string,
  ): Refusal | undefined {
    const { permissions, invitations } = this.services;
    const { To_Account: receiver, MsgRandom: random, MsgBody } = request;
    const message = { chat, sender, receiver, random };
    const refusal = permissions.findRefusal(sender, receiver);
    // What the receiver is waiting for, as `isAwaited` judges by the body, gets through in spite
    // of a block or a lost friendship. It still has to pass the next check, which also applies to
    // senders who may write.
    if (refusal && !invitations.isAwaited(MsgBody, message)) return refusal;
    return invitations.isMadeUp(MsgBody, message)
      ? new Refusal(ErrorCode.NOT_ALLOWED, "The receiver has not called the sender")
      : undefined;
  }

  /** Typing hints and the like reach whoever is there now and leave no trace. */
  private deliverOnly(
    record: C2cMessageRecord,
    receiving: Conversation,
    call: Call,
  ): SendMessageAnswer {
    // `record` is spread last, so a lifetime of its own would win over the 0.
    this.tellReceiver(receiving, { C2cMsgArray: [{ MsgLifeTime: 0, ...record }] }, call);
    // Leaves out `MsgOrder`, which stored messages have in their answer.
    return { MsgTime: record.MsgTimeStamp, MsgSeq: record.MsgSeq };
  }

  private recordOf(message: StoredMessage, { MsgBody }: SendRequest): C2cMessageRecord {
    return oneToOneRecord(message, this.services.profiles.senderOf(message.sender), MsgBody);
  }

  private tellReceiver(
    { userId, remindType }: Conversation,
    item: NewC2cMessagePush,
    call: Call,
    options?: PushOptions,
  ): void {
    // Somebody who writes to himself gets the synchronised copy instead. A receiver who discards
    // the chat's messages is not told, but the message is stored all the same and the sender's
    // devices hear of it.
    if (userId === call.userId || remindType === RemindTypeNumber.MSG_REMIND_DISCARD) return;
    call.push(userId, item, options);
  }
}

/**
 * Used for new and repeated messages alike, which is why a repeat gets the same answer as the
 * first request.
 */
function answerOf({ position, sequence }: StoredMessage): SendMessageAnswer {
  return { MsgTime: timeOf(position), MsgOrder: orderOf(position), MsgSeq: sequence };
}

/**
 * The fields set to null have no counterpart in this request. A missing `IsNeedReadReceipt` counts
 * like 0.
 */
function newMessage(
  request: SendRequest,
  content: ReturnType<typeof sentContent>,
  cloudData: string,
  position: number,
  sender: string,
  chat: number,
): StoredMessage {
  return {
    position,
    chat,
    sender,
    receiver: request.To_Account,
    sequence: request.MsgSeq,
    random: request.MsgRandom,
    clientSequence: null,
    needsReceipt: flag(request.IsNeedReadReceipt === 1),
    priority: null,
    mentions: null,
    visibleTo: null,
    cloudData,
    // Spread last: fields that are added to a spread record cost the engine a hundred times as much.
    ...content,
  };
}
