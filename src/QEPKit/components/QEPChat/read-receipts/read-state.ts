import { QEPChatEngine, QEPStore, type MessageModel } from "#chat-engine";

import { translate } from "../../../shared/translate.ts";

type ShownRecord = Partial<MessageModel>;

interface ReadState {
  readonly text: string;
  readonly isUnread: boolean;
  /** In a group one can look up who has read the message and who has not. */
  readonly hasReaders?: boolean;
}

const engine = QEPChatEngine.getInstance();
const { TYPES } = engine;
const LARGE_GROUP_TYPES: readonly string[] = [TYPES.GRP_AVCHATROOM, TYPES.GRP_COMMUNITY];

/** In large groups nobody is told who has read what. */
export function hasReadStates(conversationID: string): boolean {
  if (!conversationID.startsWith(TYPES.CONV_GROUP)) return true;

  const conversation = QEPStore.getInstance().getConversationModel(conversationID);
  return !LARGE_GROUP_TYPES.includes(conversation?.groupProfile?.type ?? "");
}

/** Without the plug-in for receipts people tell each other only how far they have read a conversation. */
export function canTellReceipts(): boolean {
  return (
    engine.chat !== undefined && Reflect.get(engine.chat, "sendMessageReadReceipt") !== undefined
  );
}

/** What stands beside an own message; nothing when nobody can tell. */
export function readStateOf(message: ShownRecord): ReadState | undefined {
  const { flow, status, hasRiskContent, conversationID, conversationType, ID = "" } = message;
  if (flow !== "out" || status !== "success" || hasRiskContent) return undefined;
  if (!hasReadStates(conversationID ?? "")) return undefined;
  // A call is no message that somebody reads.
  if (QEPStore.getInstance().getMessageModel(ID)?.getSignalingInfo()) return undefined;

  if (conversationType === TYPES.CONV_GROUP) return readStateInGroup(message);
  return conversationType === TYPES.CONV_C2C ? readStateOfPeer(message) : undefined;
}

function readStateOfPeer({ needReadReceipt, readReceiptInfo, isPeerRead }: ShownRecord): ReadState {
  const isRead = needReadReceipt && canTellReceipts() ? readReceiptInfo?.isPeerRead : isPeerRead;
  return { text: translate(isRead ? "QEPChat.已读" : "QEPChat.未读"), isUnread: !isRead };
}

function readStateInGroup({
  needReadReceipt,
  readReceiptInfo,
}: ShownRecord): ReadState | undefined {
  if (!needReadReceipt) return undefined;

  const { readCount = 0, unreadCount = 0 } = readReceiptInfo ?? {};
  if (!readCount) return { text: translate("QEPChat.未读"), isUnread: true, hasReaders: true };
  if (!unreadCount) return { text: translate("QEPChat.全部已读"), isUnread: false };
  const text = `${readCount}${translate("QEPChat.人已读")}`;
  return { text, isUnread: true, hasReaders: true };
}
