/*
 * Turns the messaging client's record of a conversation into the texts and pictures that a screen
 * shows, and hands actions on it to the engine's conversation service. The record's public fields
 * are copied onto the model and the record itself is kept: the unread tag reads the record, the
 * rest of the summary line the copies. That line follows a fixed precedence, in which the first
 * source that applies ends the search. The actions return the service's promise and change no
 * field here; new values come in through the two update methods.
 */
import { parseRecord } from "#common";
import {
  GroupNoticeType,
  payloadOf,
  TYPES,
  type ChatConversation,
  type ChatResponse,
} from "#messaging";
import type { TextKey } from "#texts";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { messageKindOf } from "../messages/message-kinds.ts";
import { readRobotAnswer } from "../messages/robot-answer.ts";
import { emojiByKey } from "../translation/emoji-table.ts";
import { pictureAddresses } from "./picture-addresses.ts";
import { copyPublicFields } from "./public-fields.ts";
import { relativeTime } from "./relative-time.ts";
import { isWebAddress } from "./web-address.ts";

/**
 * A count of 99 is shown as it is, 100 becomes "99+".
 */
const MOST_COUNTED_MESSAGES = 99;

/** What a conversation shows in place of its last message once the user has lost the group. */
const textKeyByOperationType = new Map<number, TextKey>([
  [GroupNoticeType.REMOVED, "QEPConversation.您已被群管理员移出群聊"],
  [GroupNoticeType.DISMISSED, "QEPConversation.该群聊已被解散"],
  [GroupNoticeType.QUIT, "QEPConversation.您已退出该群聊"],
]);

/**
 * These are compared with the first entry of a mention's `atTypeArray`.
 */
const MENTION_OF_ME = 1;
const MENTION_OF_ALL = 2;
const MENTION_OF_ALL_AND_ME = 3;

/** A conversation as the screens show it. */
export class ConversationModel extends EngineServiceBase {
  /**
   * `declare` gives these fields a type but creates nothing at run time. Their values come from
   * the copying in the constructor, so what the record lacks is missing here too.
   */
  declare conversationID: string;
  declare type: ChatConversation["type"];
  declare subType: string;
  declare unreadCount: number;
  declare lastMessage: ChatConversation["lastMessage"];
  declare peerReadTime: number;
  declare groupAtInfoList: ChatConversation["groupAtInfoList"];
  declare remark: string;
  declare isPinned: boolean;
  declare messageRemindType?: string;
  declare markList: number[];
  declare customData: string;
  declare conversationGroupList: string[];
  declare draftText: string;
  declare userProfile?: ChatConversation["userProfile"];
  declare groupProfile?: ChatConversation["groupProfile"];

  /** As it was when the model was made. */
  isMuted: boolean;
  /** The notice by which the user lost the group; 0 when it can be used. */
  operationType = 0;
  /**
   * Copying skips names that begin with an underscore, so no record can overwrite this reference.
   */
  readonly _conversation: ChatConversation;

  constructor(conversation: ChatConversation) {
    super();
    this._conversation = conversation;
    this.updateProperties(conversation);
    // Both modes count as muted, although the unread tag is shown for the first one alone.
    this.isMuted =
      conversation.messageRemindType === TYPES.MSG_REMIND_ACPT_NOT_NOTE ||
      conversation.messageRemindType === TYPES.MSG_REMIND_DISCARD;
  }

  updateProperties(conversation: ChatConversation): void {
    // Only names found in the new record are written; a field that it lacks keeps its earlier
    // value.
    copyPublicFields(conversation, this);
  }

  updateOperationType(operationType: number): void {
    this.operationType = operationType;
  }

  getConversation(): ChatConversation {
    return this._conversation;
  }

  /**
   * The history is to be cleared as well unless the caller passes false.
   */
  deleteConversation(clearHistoryMessage = true): Promise<ChatResponse<unknown>> {
    return this.getEngine().QEPConversation.deleteConversation({
      conversationIDList: [this.conversationID],
      clearHistoryMessage,
    });
  }

  pinConversation(): Promise<ChatResponse<unknown>> {
    // The wish is the opposite of the copied `isPinned`. That copy stays as it is until an update,
    // so a second call before then asks for the same again.
    const { conversationID, isPinned } = this;
    return this.getEngine().QEPConversation.pinConversation({
      conversationID,
      isPinned: !isPinned,
    });
  }

  /** Switches the notifications of this conversation off, or on again. */
  muteConversation(): Promise<ChatResponse<unknown>> {
    // A conversation muted in either mode goes back to notifying.
    const messageRemindType = this.isMuted
      ? TYPES.MSG_REMIND_ACPT_AND_NOTE
      : TYPES.MSG_REMIND_ACPT_NOT_NOTE;
    // The service takes bare IDs, so the type at the start of the conversation ID is cut off:
    // "GROUPteam" gives "team". Whatever is not a one-to-one chat is treated as a group.
    const target =
      this.type === TYPES.CONV_C2C
        ? { userIDList: [this.conversationID.slice(TYPES.CONV_C2C.length)] }
        : { groupID: this.conversationID.slice(TYPES.CONV_GROUP.length) };
    return this.getEngine().QEPConversation.muteConversation({ ...target, messageRemindType });
  }

  setMessageRead(): Promise<ChatResponse<unknown>> {
    return this.getEngine().QEPConversation.setMessageRead(this.conversationID);
  }

  getAvatar(): string {
    const { userProfile, groupProfile } = this;
    switch (this.type) {
      case TYPES.CONV_C2C:
        return webAddressOr(userProfile?.avatar, pictureAddresses.defaultUser);
      case TYPES.CONV_GROUP:
        return webAddressOr(groupProfile?.avatar, pictureAddresses.defaultGroup);
      case TYPES.CONV_SYSTEM:
        // A system conversation, too, looks for its picture in the group profile.
        return webAddressOr(groupProfile?.avatar, pictureAddresses.defaultSystem);
      default:
        return "";
    }
  }

  getShowName(): string {
    const { userProfile, groupProfile } = this;
    switch (this.type) {
      case TYPES.CONV_C2C:
        // With `||` an empty remark or nick is passed over like a missing one: a nick of "" leads
        // on to the user ID.
        return this.remark || userProfile?.nick || userProfile?.userID || "";
      case TYPES.CONV_GROUP:
        return groupProfile?.name || groupProfile?.groupID || "";
      case TYPES.CONV_SYSTEM:
        return this.t("系统通知");
      default:
        return "";
    }
  }

  /** "[有人@我]" and the like, while there are unread messages. */
  getGroupAtInfo(): string {
    // Written this way round, the test also catches a count that is missing or not a number.
    if (!(this.unreadCount > 0)) return "";

    // Only the first type of each mention counts; an entry without types becomes undefined and is
    // skipped below.
    const kinds = (this.groupAtInfoList ?? []).map(({ atTypeArray }) => atTypeArray?.[0]);
    const ofMe = `[${this.t("QEPConversation.有人@我")}]`;
    const ofAll = `[${this.t("QEPConversation.@所有人")}]`;
    // The latest mention stands last in the list. From the kinds 1, 3, 0 the search passes over 0
    // and takes 3, which shows both tags.
    switch (kinds.findLast((kind) => kind !== undefined && kind !== 0)) {
      case MENTION_OF_ME:
        return ofMe;
      case MENTION_OF_ALL:
        return ofAll;
      case MENTION_OF_ALL_AND_ME:
        return ofAll + ofMe;
      default:
        return "";
    }
  }

  getLastMessage(key: "time" | "text"): string | undefined {
    if (key === "time") return this.getLastMessageTime();
    if (key === "text") return this.getLastMessageText();

    // The types rule this out, so only an unchecked caller gets here; it is warned instead of
    // stopped by an exception.
    console.warn(`ConversationModel.getLastMessage key:${String(key)} is invalid.`);
    return undefined;
  }

  getLastMessageTime(): string {
    // Without a last message, the time handed on is 0.
    const { lastTime = 0 } = this.lastMessage ?? {};
    // The age is measured against the service's clock, so a wrong clock on the device does not
    // shift it.
    return relativeTime(lastTime, this.getServerTime(), (key) => this.t(key));
  }

  /** The line below the conversation's name. */
  getLastMessageText(): string {
    return this.getLastMessageParts().join("");
  }

  /**
   * What stands before the words, such as who has written them, and the words: a draft, else why the group is lost,
   * else the last message.
   */
  getLastMessageParts(): [opening: string, words: string] {
    // A draft ends the search even when it can't be read: for "{" the line is empty and the last
    // message does not step in.
    if (this.draftText) return ["", draftSummary(this.draftText)];

    // An operation type of 0, or one without a text in the map, finds nothing here and lets the
    // last message show.
    const operationTextKey = textKeyByOperationType.get(this.operationType);
    if (operationTextKey) return ["", this.t(operationTextKey)];

    const { lastMessage } = this;
    // The last message may have been deleted.
    if (!lastMessage?.type) return [this.getUnreadTag(), ""];

    const isGroup = this.type === TYPES.CONV_GROUP;
    if (lastMessage.type === TYPES.MSG_CUSTOM) {
      const { messageHandler } = this.getEngine().QEPChat;
      // The first handler that returns a text wins. Such a notice stands alone, without unread tag
      // or sender; any other custom message goes on below.
      const notice =
        messageHandler.handleCallKitSignaling(lastMessage, isGroup) ||
        messageHandler.handleCreateGroupCustomMessage(lastMessage, isGroup);
      if (notice) return ["", notice];
    }
    const content = lastMessage.isRevoked
      ? this.t("QEPChat.撤回了一条消息")
      : this.getLastMessageContent();
    // A group tip gets neither unread tag nor sender, even when it reads as revoked.
    if (isGroup && lastMessage.type === TYPES.MSG_GRP_TIP) return ["", content];

    const sender = isGroup ? this.getLastSenderName() : "";
    // Without a sender there must be no colon either, so the empty name is passed on as it is.
    const opening = sender && sender + this.t("QEPConversation.:");
    // With 120 unread messages in a muted group, the opening is "[99+条]Bobby:" and the words are
    // "hi".
    return [this.getUnreadTag() + opening, content];
  }

  /** Shows the emoji of a text by their names. */
  decodeTextMessage(text: string): string {
    // A run is a pair of brackets with at least one character and no further bracket inside.
    // Unknown runs stay: "hi [QEPEmoji_Smile] [x]" becomes "hi [微笑] [x]".
    return text && text.replaceAll(/\[[^[\]]+\]/g, (run) => this.getEmojiName(run));
  }

  private getEmojiName(run: string): string {
    const emoji = emojiByKey.get(run);
    if (!emoji) return run;

    const { key } = emoji;
    const translation = this.t(`Emoji.${key}`);
    // An empty result, the bare key or a text that still begins with "Emoji." counts as
    // untranslated, and the Chinese name from the table is used instead.
    const isTranslated = translation && translation !== key && !translation.startsWith("Emoji.");
    return isTranslated ? translation : emoji.chineseName;
  }

  /** The messaging client sums up a message in the language of its site, whatever language the user reads. */
  private getLastMessageContent(): string {
    const { type, messageForShow } = this.lastMessage;
    if (type === TYPES.MSG_TEXT) {
      return this.decodeTextMessage(payloadOf(this.lastMessage, type)?.text ?? "");
    }
    // This comes before the general summary, which would show a robot's words merely as a custom
    // message.
    const answer = readRobotAnswer(this.lastMessage);
    if (answer?.text) return answer.text;

    const tip = payloadOf(this.lastMessage, TYPES.MSG_GRP_TIP);
    const tipText = tip && this.getEngine().QEPChat.messageHandler.describeGroupTip(tip);
    if (tipText) return tipText;

    const { nameInList } = messageKindOf(type);
    // The kind's translated name replaces the client's summary, as "[图片]" does for "[Image]".
    // Kinds without such a name keep the summary, and an empty summary stays empty.
    return nameInList && messageForShow ? this.t(nameInList) : messageForShow;
  }

  /** How many messages wait in a conversation that does not notify. */
  private getUnreadTag(): string {
    const { unreadCount, messageRemindType } = this._conversation;
    if (!(unreadCount > 0) || messageRemindType !== TYPES.MSG_REMIND_ACPT_NOT_NOTE) return "";

    const count = unreadCount > MOST_COUNTED_MESSAGES ? `${MOST_COUNTED_MESSAGES}+` : unreadCount;
    // The closing bracket is part of the translated text, which lets each language set its own
    // blanks: "[3 new] " in English.
    return `[${count}${this.t("QEPConversation.条]")}`;
  }

  private getLastSenderName(): string {
    const { fromAccount, nameCard, nick } = this.lastMessage;
    const engine = this.getEngine();
    if (fromAccount === engine.getMyUserID()) return this.t("QEPConversation.我");

    // The lookup takes a list of user IDs and answers with a record keyed by them. A friend's
    // remark goes before the name card, the nick and the bare ID.
    const remark = engine.QEPFriend.getFriendRemark([fromAccount])[fromAccount];
    return remark || nameCard || nick || fromAccount;
  }

  /**
   * Texts are looked up at each call and not stored, so a change of language shows at the next
   * reading.
   */
  private t(key: TextKey): string {
    return this.getEngine().QEPTranslate.t(key);
  }
}

function webAddressOr(address: string | undefined, defaultAddress: string): string {
  return isWebAddress(address) ? address : defaultAddress;
}

/** Drafts are JSON texts that a screen has written, with a summary for the list. */
function draftSummary(draftText: string): string {
  // Text that is no readable record gives no summary. The field may hold any JSON value, hence the
  // check for a string.
  const summary = parseRecord(draftText)?.abstract;
  return typeof summary === "string" ? summary : "";
}
