/*
 * Wraps a message record of the messaging client for the screens: it copies the public fields,
 * adds display state such as upload progress, and hands actions to the engine's chat service. The
 * actions pass the wrapped record and not the model. An update swaps the record and copies its
 * fields again, while the state that belongs to the model stays. What to draw is decided by the
 * message's type, whose reader gets the record and the shared message handler.
 */
import { TYPES, type ChatMessage, type ChatResponse, type MessageReaction } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { EngineErrorCode } from "../engine/error-codes.ts";
import type { MessageContent } from "../messages/message-handler.ts";
import { messageKindOf } from "../messages/message-kinds.ts";
import type { ForwardTarget, MessageExtension } from "../messages/message-options.ts";
import { copyPublicFields } from "./public-fields.ts";

/** A message as the screens show it. */
export class MessageModel extends EngineServiceBase {
  /**
   * These fields are declared for their types alone; the values are copied from the record at run
   * time, and a field that the record lacks is not created.
   */
  declare ID: string;
  declare type: string;
  declare payload: object;
  declare conversationID: string | null;
  declare conversationType: ChatMessage["conversationType"];
  declare conversationSubType?: string;
  declare from: string | null;
  declare to?: string;
  declare flow?: ChatMessage["flow"];
  /** In seconds. */
  declare time: number;
  declare sequence: number;
  declare random: number;
  declare status: ChatMessage["status"];
  declare nick: string;
  declare nameCard: string;
  declare avatar: string;
  declare cloudCustomData: string;
  declare atUserList: string[];
  declare quoteInfo?: ChatMessage["quoteInfo"];
  declare isRead: boolean;
  declare isPeerRead: boolean;
  declare isDeleted: boolean;
  declare isRevoked: boolean;
  declare isModified: boolean;
  declare isSystemMessage: boolean;
  declare isSupportExtension: boolean;
  declare hasRiskContent: boolean;
  declare needReadReceipt: boolean;
  declare readReceiptInfo: ChatMessage["readReceiptInfo"];
  declare revoker: string;
  declare revokerInfo: ChatMessage["revokerInfo"];
  declare revokeReason: string;

  /** How much of a file has been uploaded, from 0 to 1. */
  progress = 0;
  reactionList: MessageReaction[] = [];
  /**
   * The underscore also keeps this name out of the copying, so a record can't replace it by a
   * field of its own.
   */
  _message: ChatMessage;
  /**
   * The wrapper tells "not asked yet" from "asked, and the answer was undefined".
   */
  private _signalingInfo?: { readonly answer: object | undefined };

  constructor(message: ChatMessage) {
    super();
    this._message = message;
    copyPublicFields(message, this);
  }

  updateProperties(message: ChatMessage): void {
    // Names that the new record lacks are left alone, so `progress`, for one, keeps its value.
    this._message = message;
    copyPublicFields(message, this);
  }

  getMessage(): ChatMessage {
    return this._message;
  }

  /** What a screen needs to draw the message; an empty record for a type that is not drawn. */
  getMessageContent(): MessageContent {
    const { read } = messageKindOf(this.type);
    if (!read) return {};

    const content = read(this.getEngine().QEPChat.messageHandler, this._message);
    // A group tip is returned as it was read, without a sender's name.
    if (this.type === TYPES.MSG_GRP_TIP) return content;
    // The name is spread last and so wins over a `showName` that the reader may have set.
    return { ...content, showName: this.getSenderName() };
  }

  /** The client is asked once, whatever it answers. */
  getSignalingInfo(): object | undefined {
    if (this.type !== TYPES.MSG_CUSTOM) return undefined;

    const { chat } = this.getEngine();
    // `??=` runs the right side only while the field is unset. The object stored is never nullish,
    // so a second call finds it even when the answer inside is undefined.
    this._signalingInfo ??= { answer: chat?.getSignalingInfo(this._message) };
    return this._signalingInfo.answer;
  }

  modifyMessage(changes: {
    readonly type?: string;
    readonly payload?: object;
    readonly cloudCustomData?: string;
  }): Promise<ChatResponse<{ message: ChatMessage }>> {
    const { type, payload, cloudCustomData } = changes;
    // A payload fits one type, so a new type has to bring its own. The refusal comes before
    // anything is written, and the record stays as it was. Naming the present type again needs no
    // payload.
    if (type && type !== this.type && !payload) {
      return Promise.reject(EngineErrorCode.MISMATCH_TYPE_AND_PAYLOAD);
    }
    // The changes go straight into the client's record before the request is made. The model's
    // copied fields follow only with the next `updateProperties`.
    if (type) this._message.type = type;
    if (payload) this._message.payload = payload;
    // An empty string counts as no change here, as a missing one does.
    if (cloudCustomData) this._message.cloudCustomData = cloudCustomData;
    return this.getEngine().QEPChat.modifyMessage(this._message);
  }

  revokeMessage(): Promise<ChatResponse<{ message: ChatMessage }>> {
    return this.getEngine().QEPChat.revokeMessage(this._message);
  }

  resendMessage(): Promise<ChatResponse<{ message: ChatMessage }>> {
    return this.getEngine().QEPChat.resendMessage(this._message);
  }

  deleteMessage(): Promise<ChatResponse<{ messageList: ChatMessage[] }>> {
    // The service deletes lists of messages, so this one goes as a list of one.
    return this.getEngine().QEPChat.deleteMessage([this._message]);
  }

  quoteMessage(): ChatMessage {
    return this.getEngine().QEPChat.quoteMessage(this._message);
  }

  replyMessage(): ChatMessage {
    return this.getEngine().QEPChat.replyMessage(this._message);
  }

  sendForwardMessage(targets: readonly ForwardTarget[]): Promise<ChatResponse<unknown>[]> {
    // The service can forward several messages to several targets; here each target is to get this
    // one.
    return this.getEngine().QEPChat.sendForwardMessage(targets, [this._message]);
  }

  getMessageExtensions(): Promise<ChatResponse<unknown>> {
    return this.getEngine().QEPChat.getMessageExtensions(this._message);
  }

  setMessageExtensions(extensions: readonly MessageExtension[]): Promise<ChatResponse<unknown>> {
    return this.getEngine().QEPChat.setMessageExtensions(this._message, extensions);
  }

  deleteMessageExtensions(keys: readonly string[]): Promise<ChatResponse<unknown>> {
    return this.getEngine().QEPChat.deleteMessageExtensions(this._message, keys);
  }

  private getSenderName(): string {
    // The name is read from the record and not from the copies on the model.
    const { from, nameCard, nick } = this._message;
    // A message may have no sender; the empty string then serves as the key of the lookup and as
    // the last name to fall back on.
    const sender = from ?? "";
    const remark = this.getEngine().QEPFriend.getFriendRemark([sender])[sender];
    return remark || nameCard || nick || sender;
  }
}
