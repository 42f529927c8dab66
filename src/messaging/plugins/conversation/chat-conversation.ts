/*
 * Turns whatever is known of a conversation into a complete list entry. The constructor puts an
 * empty value in most gaps of the item, passes the last message through `buildLastMessage`, and
 * then lets `completeProfile` derive a minimal profile from the ID and the type. The entry is
 * mutable, and its object identity matters: `ConversationOrder` keeps these objects, sorts them by
 * `isPinned` and `lastMessage.lastTime`, and drops one that is no longer the object stored under
 * its ID. Update an entry in place instead of building a new one for the same ID.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { buildLastMessage, type LastMessageSource } from "../../core/shared/last-message.ts";
import type {
  ConversationType,
  GroupAtInfo,
  GroupProfile,
  LastMessage,
  UserProfile,
} from "../../records.ts";

/** What a conversation is made from: a page of the list, a new message, or a bare ID with its type. */
export type ConversationItem = Partial<Omit<ChatConversation, "lastMessage">> & {
  /**
   * An empty text and null both count as no last message: the constructor turns them into
   * undefined before it calls `buildLastMessage`.
   */
  readonly lastMessage?: LastMessageSource | "" | null;
};

/** One entry of the conversation list. The application holds the same object, so later changes show there. */
export class ChatConversation {
  /**
   * The type's mark followed by the ID of the user or the group; `completeProfile` cuts the mark
   * off to get that ID. `ConversationOrder` looks entries up by this value, so an entry whose ID
   * no longer matches its key in the map falls out of the list at the next clean-up.
   */
  conversationID: string;
  /**
   * Empty when the item names no type; then no profile is filled in.
   */
  type: ConversationType | "";
  subType: string;
  unreadCount: number;
  /**
   * Set even when the item has none, since the sort reads `lastTime` from it without a check.
   */
  lastMessage: LastMessage;
  peerReadTime: number;
  /**
   * Starts empty for every new entry: the constructor doesn't take it over from the item.
   */
  groupAtInfoList: GroupAtInfo[] = [];
  remark: string;
  /**
   * The sort compares this with true, so only a real boolean true moves an entry to the pinned
   * ones.
   */
  isPinned: boolean;
  /**
   * Stays undefined when the item doesn't tell it, unlike the texts that fall back to an empty
   * one.
   */
  messageRemindType?: string;
  markList: number[];
  customData: string;
  conversationGroupList: string[];
  draftText: string;
  userProfile?: Partial<UserProfile>;
  groupProfile?: GroupProfile;
  /**
   * Starts as false even if the item says otherwise, because the constructor doesn't read it.
   */
  _isInfoCompleted = false;

  /**
   * Every field of the item may be missing. The fallbacks use `||`, so null, undefined and an
   * empty value all end up as the same default.
   */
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
    // The item's own array is kept, not a copy: a later change to it shows in both. The same goes
    // for `conversationGroupList` and the two profiles.
    this.markList = item.markList || [];
    this.customData = item.customData || "";
    this.conversationGroupList = item.conversationGroupList || [];
    this.draftText = item.draftText || "";
    this.userProfile = item.userProfile;
    this.groupProfile = item.groupProfile;
    // Has to come last, as it reads the ID, the type, the subtype and the group profile set above.
    this.completeProfile();
  }

  /**
   * Fills in only what is missing, so a profile that came with the item stays as it is.
   * Conversations of other types get no profile.
   */
  private completeProfile(): void {
    if (this.type === TYPES.CONV_C2C) {
      // `replace` with a text removes only its first occurrence, so a user ID that contains the
      // same mark again keeps it.
      this.userProfile ??= { userID: this.conversationID.replace(TYPES.CONV_C2C, "") };
    } else if (this.type === TYPES.CONV_GROUP) {
      // Goes before the profile below, which copies the subtype. An item with a group profile but
      // no subtype takes the subtype from that profile; with neither, it stays empty.
      this.subType ||= this.groupProfile?.type || "";
      // The item's profile wins over this minimal one, even if its type differs from the subtype.
      this.groupProfile ??= {
        groupID: this.conversationID.replace(TYPES.CONV_GROUP, ""),
        selfInfo: {},
        lastMessage: {},
        type: this.subType,
      };
    }
  }
}
