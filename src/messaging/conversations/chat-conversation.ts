import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { isCommunity } from "../core/shared/conversation-ids.ts";
import { type GroupMention, updateGroupAtInfo } from "../core/shared/group-mentions.ts";
import { buildLastMessage, type LastMessageSource } from "../core/shared/last-message.ts";
import type {
  ConversationGroup,
  ConversationType,
  GroupAtInfo,
  LastMessage,
  UserProfile,
} from "../records.ts";

/** What a conversation is made from: a page of the list, a new message, or a bare ID with its type. */
export type ConversationItem = Partial<Omit<ChatConversation, "lastMessage">> & {
  readonly lastMessage?: LastMessageSource | "" | null;
};

export interface UnreadCountChange {
  /** New messages to be added, unless one of the flags says that it is the whole number. */
  readonly nextUnreadCount?: number;
  readonly isFromGetConversations?: boolean;
  readonly isUnreadC2CMessage?: boolean;
}

interface RevokedMessage {
  readonly sequence: number;
  /** Missing when only the notice is known and not the message itself. */
  readonly time?: number;
  readonly from?: string | null;
}

/**
 * One entry of the conversation list. The application holds the same object, so later changes show there. Last
 * message, unread number and `peerReadTime` of a listed one are changed by the conversation store alone.
 */
export class ChatConversation {
  conversationID: string;
  type: ConversationType | "";
  subType: string;
  unreadCount: number;
  lastMessage: LastMessage;
  peerReadTime: number;
  groupAtInfoList: GroupAtInfo[] = [];
  remark: string;
  isPinned: boolean;
  messageRemindType?: string;
  markList: number[];
  customData: string;
  conversationGroupList: string[];
  draftText: string;
  userProfile?: Partial<UserProfile>;
  groupProfile?: ConversationGroup;
  _isInfoCompleted = false;
  /** Of a group, up to which message the service's list has counted those that are unread. */
  _countedSequence: number;

  constructor(item: ConversationItem) {
    this.conversationID = item.conversationID || "";
    this.type = item.type || "";
    this.subType = item.subType || "";
    this.unreadCount = item.unreadCount || 0;
    this.lastMessage = buildLastMessage(item.lastMessage || undefined);
    this.peerReadTime = item.peerReadTime || 0;
    this.remark = item.remark || "";
    this.isPinned = item.isPinned || false;
    this.messageRemindType = item.messageRemindType;
    this.markList = item.markList || [];
    this.customData = item.customData || "";
    this.conversationGroupList = item.conversationGroupList || [];
    this.draftText = item.draftText || "";
    this.userProfile = item.userProfile;
    this.groupProfile = item.groupProfile;
    this._countedSequence = item._countedSequence ?? 0;
    this.completeProfile();
  }

  updateUnreadCount({
    nextUnreadCount,
    isFromGetConversations = false,
    isUnreadC2CMessage = false,
  }: UnreadCountChange): void {
    if (nextUnreadCount === undefined) return;

    const isWholeNumber =
      (isFromGetConversations && this.type === TYPES.CONV_GROUP) ||
      (isUnreadC2CMessage && this.type === TYPES.CONV_C2C);
    if (this.subType === TYPES.GRP_AVCHATROOM) this.unreadCount = 0;
    else if (isWholeNumber) this.unreadCount = nextUnreadCount;
    else if (this.subType === TYPES.GRP_MEETING && !doMeetingsCount()) this.unreadCount = 0;
    else this.unreadCount += nextUnreadCount;
  }

  /** Answers whether there was anything to take away. */
  reduceUnreadCount(): boolean {
    if (this.unreadCount < 1) return false;

    this.unreadCount -= 1;
    return true;
  }

  updateLastMessage(source?: LastMessageSource): void {
    this.lastMessage = buildLastMessage(source);
  }

  isLastMessageRevoked({ sequence, time, from }: RevokedMessage): boolean {
    const { lastSequence, lastTime, fromAccount, onlineOnlyFlag: isUnstored } = this.lastMessage;
    if (sequence !== lastSequence || isUnstored || this.type === TYPES.CONV_SYSTEM) return false;
    if (this.type === TYPES.CONV_GROUP) return true;

    // The two of a one-to-one conversation count their messages each for themselves, and may come to the same number.
    return (from ?? fromAccount) === fromAccount && (time ?? lastTime) === lastTime;
  }

  setLastMessageRevoked(flag: boolean): void {
    this.lastMessage.isRevoked = flag;
  }

  setLastMessageRevoker(userID: string): void {
    this.lastMessage.revoker = userID;
  }

  setDraftText(text: string): void {
    this.draftText = text;
  }

  /** The same mention may be told by a push, by the list of groups and again after a reconnection. */
  updateGroupAtInfoList(mention: GroupMention): void {
    const { groupID, sequence, from, __random, __sequence } = mention;
    const known = this.groupAtInfoList.find(
      (info) => info.messageSequence === sequence && info.from === from,
    );
    if (!known || isCommunity({ groupID })) {
      updateGroupAtInfo(mention, this.groupAtInfoList);
      return;
    }
    known.__random ??= __random;
    known.__sequence ??= __sequence;
  }

  /** Answers whether the message has mentioned the user. */
  forgetMention(sequence: number): boolean {
    const before = this.groupAtInfoList;
    this.groupAtInfoList = before.filter(({ messageSequence }) => messageSequence !== sequence);
    return this.groupAtInfoList.length < before.length;
  }

  clearGroupAtInfoList(): void {
    this.groupAtInfoList.length = 0;
  }

  getProfileCompleted(): boolean {
    return this._isInfoCompleted;
  }

  setProfileCompleted(): void {
    this._isInfoCompleted = true;
  }

  private completeProfile(): void {
    if (this.type === TYPES.CONV_C2C) {
      this.userProfile ??= { userID: this.conversationID.replace(TYPES.CONV_C2C, "") };
    } else if (this.type === TYPES.CONV_GROUP) {
      this.subType ||= this.groupProfile?.type || "";
      this.groupProfile ??= {
        groupID: this.conversationID.replace(TYPES.CONV_GROUP, ""),
        selfInfo: {},
        lastMessage: {},
        type: this.subType,
      };
    }
  }
}

/** Whether the application wants to see unread messages of meeting groups. */
function doMeetingsCount(): boolean {
  return ChatCore.store.get("cloudConfig")?.get("support_unread_count_for_meeting") === "1";
}
