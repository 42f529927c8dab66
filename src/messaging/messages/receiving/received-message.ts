import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { setGroupTipsUserInfo } from "../../core/shared/group-tip-author.ts";
import { payloadOf } from "../../payloads.ts";
import type { C2cMessageRecord, GroupMessageRecord } from "../../protocol/index.ts";
import type { ChatMessage, MessageOptions } from "../chat-message.ts";
import { parseServerGroupMessage } from "../parsing/group-message.ts";
import { parseServerPushMessage } from "../parsing/one-to-one-message.ts";

/** `Event` of a tip that the service keeps among the messages of a group. */
const KEPT_GROUP_TIP = 4;

export function createC2cMessage(record: C2cMessageRecord): ChatMessage {
  const options = parseServerPushMessage(record);
  const message = createMessage(options);
  if (options.nick === undefined || options.avatar === undefined) takeKnownName(message);
  return message;
}

export function createGroupMessage(record: GroupMessageRecord): ChatMessage {
  if (record.Event !== KEPT_GROUP_TIP) return createMessage(parseServerGroupMessage(record));

  // The content of a tip is a single record that does not name its type.
  const { GroupInfo } = record;
  const body = { ...record.MsgBody, GroupInfo, MsgType: TYPES.MSG_GRP_TIP };
  const message = createMessage(parseServerGroupMessage({ ...record, MsgBody: body as never }));
  const { memberList, ...tip } = payloadOf(message, TYPES.MSG_GRP_TIP) ?? {};
  setGroupTipsUserInfo({ ...tip, memberInfoList: memberList }, message);
  return message;
}

/** A broken record must not cost those behind it. Its content stays out of the log. */
export function readRecords<WireRecord>(
  records: readonly WireRecord[] | undefined,
  read: (record: WireRecord) => void,
): void {
  if (!Array.isArray(records)) return;

  for (let index = 0; index < records.length; index++) {
    try {
      read(records[index]);
    } catch (error) {
      const text = `A record that cannot be read is left out: ${(error as Error).name}`;
      ChatCore.ssoLog.warn("readRecords", text);
    }
  }
}

function createMessage(options: MessageOptions): ChatMessage {
  const message = ChatCore.message.messageFactory.createMessage(options);
  if (!message.conversationID) throw new TypeError("The message does not say who sent it");
  if (options.elements) message.setElement(options.elements);
  return message;
}

/** Who comes without a name keeps the one that is known from before. */
function takeKnownName(message: ChatMessage): void {
  const { messageDataHandler } = ChatCore.message;
  const conversationID = message.conversationID ?? "";
  const known =
    message.flow === "out"
      ? messageDataHandler.getLatestMsgSentByMe(conversationID)
      : (messageDataHandler.getLatestMsgSentByPeer(conversationID) ??
        ChatCore.appStore.conversationStore.getConversation(conversationID)?.userProfile);
  message.nick = known?.nick ?? "";
  message.avatar = known?.avatar ?? "";
}
