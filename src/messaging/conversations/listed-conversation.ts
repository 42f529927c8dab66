/*
 * Turns the records of the service's conversation list into the items that conversations are made
 * of. The kind of a record picks the one-to-one or the group parser; both start from the common
 * fields and the common last message and lay over them what differs, such as the sender and the
 * flag for a recalled message. The content of the last message is parsed by the element class
 * registered for its type. The login and the profile and message services are taken from the
 * shared ChatCore, while unread counts that come alone go to the store passed in.
 */
import { readNumber, readText } from "#common";

import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { isConversationWithNobody } from "../core/shared/conversation-ids.ts";
import type { LastMessageSource } from "../core/shared/last-message.ts";
import { toRemindType } from "../core/shared/remind-types.ts";
import type { ConversationStore } from "../core/stores/conversation-store.ts";
import type { ConversationItem } from "./chat-conversation.ts";
import {
  type C2cConversationRecord,
  ConversationKind,
  type GroupConversationRecord,
  isSystemElement,
  type LastGroupTipRecord,
  type LastMessageRecord,
  type MessageElement as WireElement,
  ProfileTag,
  RevokedLastMessageFlag,
} from "../protocol/index.ts";

type ConversationRecord = C2cConversationRecord | GroupConversationRecord;
/**
 * The last message can be an ordinary one, a group tip or missing altogether, so no field can be
 * relied on.
 */
type LastMessageOfList = Partial<LastMessageRecord & Pick<LastGroupTipRecord, "GroupTips">> & {
  readonly Event?: number;
};

/** One entry of the service's conversation list. Nothing comes of a peer who is gone, or of an unknown kind. */
export function parseListedConversation(record: ConversationRecord): ConversationItem | undefined {
  if (record.Type === ConversationKind.C2C) return parseOneToOne(record);
  return record.Type === ConversationKind.GROUP ? parseGroup(record) : undefined;
}

/** A record that comes alone tells the number of unread messages one to one, too. */
export function showListedUnreadCount(
  store: ConversationStore,
  conversationID: string,
  record: ConversationRecord | undefined,
  limit = Infinity,
): void {
  // A record without a count leaves the stored one alone, whereas a count of 0 is written.
  const unreadCount = readNumber(record?.UnreadMsgCount);
  if (unreadCount !== undefined) {
    // With a limit of 5, a count of 8 is stored as 5; without a limit it stays 8.
    store.setUnreadCount(conversationID, Math.min(unreadCount, limit));
  }
}

function parseOneToOne(record: C2cConversationRecord): ConversationItem | undefined {
  const userID = record.To_Account;
  const conversationID = `${TYPES.CONV_C2C}${userID}`;
  // The ID is tested both bare and with its prefix, and either match drops the entry.
  if ([userID, conversationID].some(isConversationWithNobody)) return undefined;

  // Without a read time the peer counts as having read up to 0, so an own message with a later
  // time is unread.
  const peerReadTime = readNumber(record.C2cPeerReadTime) ?? 0;
  const sender = record.LastC2cMsgFrom_Account;
  const isOwn = sender === ChatCore.store.get("login")?.userId;
  // Fields named after a spread win over it, so the order matters. An own message sent at 200 is
  // read by the peer when peerReadTime is 200, but not when it is 199; a message from the peer
  // never gets isPeerRead.
  return {
    ...parseCommonFields(record),
    conversationID,
    type: TYPES.CONV_C2C,
    lastMessage: {
      ...parseLastMessage(record),
      fromAccount: sender,
      isRevoked: record.LastMsgFlags === RevokedLastMessageFlag.C2C,
      isPeerRead: isOwn && (readNumber(record.MsgTimeStamp) ?? 0) <= peerReadTime,
    },
    userProfile: ChatCore.user.userProfile.createProfile(userID, [
      { tag: ProfileTag.NICK, value: record.C2cNick },
      { tag: ProfileTag.AVATAR, value: record.C2cImage },
    ]),
    peerReadTime,
    remark: readText(record.C2cRemark),
  };
}

function parseGroup(record: GroupConversationRecord): ConversationItem {
  const groupID = record.ToAccount;
  const unreadCount = readNumber(record.UnreadMsgCount) ?? 0;
  const ignoredCount = readNumber(record.GroupIgnoredUnreadSeqCount) ?? 0;
  // Ignored messages don't count as unread: 5 unread with 2 ignored give 3, and 1 with 2 gives 0
  // instead of a negative number. The counted sequence is the one before the next, so a next
  // sequence of 13 gives 12 and a missing one gives 0.
  return {
    ...parseCommonFields(record),
    conversationID: `${TYPES.CONV_GROUP}${groupID}`,
    type: TYPES.CONV_GROUP,
    subType: record.GroupType,
    lastMessage: {
      ...parseLastMessage(record),
      fromAccount: record.MsgGroupFrom_Account,
      isRevoked: record.LastMsgFlags === RevokedLastMessageFlag.GROUP,
      nick: record.MsgGroupFromNickName,
      nameCard: record.MsgGroupFromCardName,
    },
    groupProfile: {
      groupID,
      name: record.GroupNick,
      avatar: record.GroupImage,
      type: record.GroupType,
      nextMessageSeq: readNumber(record.GroupNextMsgSeq),
      selfInfo: {},
      lastMessage: {},
    },
    unreadCount: Math.max(unreadCount - ignoredCount, 0),
    _countedSequence: (readNumber(record.GroupNextMsgSeq) ?? 1) - 1,
  };
}

function parseCommonFields(record: ConversationRecord): Partial<ConversationItem> {
  // Only the flag 1 means pinned; a record without the flag gives false, not undefined.
  return {
    isPinned: record.TopFlags === 1,
    customData: readText(record.CustomMark),
    markList: parseMarks(record.StandardMark),
    messageRemindType: toRemindType(record.MsgRecvOption),
  };
}

/** "101" stands for the marks 1 and 4. */
function parseMarks(marks: unknown): number[] {
  // The last digit is the lowest, hence the reversal: "110" becomes "011", whose ones at positions
  // 1 and 2 give the marks 2 and 4. A power is used because a bit shift would go wrong from the
  // 32nd digit on.
  return Array.from(readText(marks))
    .toReversed()
    .flatMap((digit, position) => (digit === "1" ? [2 ** position] : []));
}

/**
 * Time and sequence stand on the record itself, so they are kept even when it has no LastMsg.
 */
function parseLastMessage(record: ConversationRecord): LastMessageSource {
  const lastMessage: LastMessageOfList = record.LastMsg ?? {};
  return {
    lastTime: readNumber(record.MsgTimeStamp),
    lastSequence: readNumber(record.MsgSeq),
    ...parseFirstElement(lastMessage),
    cloudCustomData: readText(lastMessage.CloudCustomData),
    revoker: lastMessage.RevokerInfo?.Revoker_Account,
  };
}

function parseFirstElement({
  Event: event,
  GroupTips: tips,
  MsgBody: body,
}: LastMessageOfList): Pick<LastMessageSource, "type" | "payload"> {
  const element = body?.[0];
  // The tips may be a list, a single record or missing; flattening gives the first tip, the record
  // itself or undefined.
  const tip = [tips ?? []].flat()[0];
  // An ordinary message: no event number and no system element. Only its first element is shown.
  if (!event && element && !isSystemElement(element.MsgType)) {
    return { type: element.MsgType, payload: parseContent(element) };
  }
  // Without type and payload, the last message keeps just its time, sequence and the like.
  if (!event && !tip) return {};

  const type = TYPES.MSG_GRP_TIP;
  // An element goes before a tip. Its payload is parsed by its own type, though the message is
  // shown as a group tip; an event with neither has an empty payload.
  if (element || !tip) return { type, payload: element ? parseContent(element) : {} };

  const { From_Account: from, GroupName: groupName } = tip.GroupInfo ?? {};
  // The content of a tip is a single record that does not name its type.
  const content = parseContent({ ...tip.MsgBody, MsgType: type, MsgContent: undefined });
  // The group profile comes last, so it replaces one that the parsed content may have.
  return { type, payload: { ...content, groupProfile: { from, groupName } } };
}

/** An element whose plug-in isn't installed is shown by its type alone. */
function parseContent(element: WireElement): object {
  const ElementClass = ChatCore.message.messageFactory.getElementClass(element.MsgType);
  // The raw element is the payload in two cases: no class is registered, or the class yields no
  // content.
  return ElementClass?.parseServerPushElement(element).content ?? element;
}
