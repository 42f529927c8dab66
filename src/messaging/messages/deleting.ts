import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isTopic } from "../core/shared/conversation-ids.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import {
  parseListedConversation,
  showListedUnreadCount,
} from "../conversations/listed-conversation.ts";
import { type DeleteMessagesAnswer, ErrorCode, MAX_DELETED_MESSAGES } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";

export class MessageDeletion {
  constructor(private readonly core: PluginCore) {}

  /**
   * Deletes messages for this user alone: those of the first one's conversation, and at most 30 that the service has.
   * The answer says which.
   */
  async deleteMessage(
    messages: readonly ChatMessage[],
  ): Promise<ChatResponse<{ messageList: ChatMessage[] }>> {
    const functionName = "deleteMessage";
    const [{ conversationID, conversationType }] = messages;
    if (conversationType === TYPES.CONV_SYSTEM) {
      throw new ChatError({ functionName, code: ERROR_CODE.CANNOT_DELETE_GRP_SYSTEM_NOTICE });
    }

    // These would arrive all the same.
    if (messages.every(({ status }) => status === "unSend")) {
      throw new ChatError({ functionName, code: ErrorCode.MESSAGE_NOT_FOUND });
    }

    const { messageList, identifiers } = selectMessages(messages);
    let answer: DeleteMessagesAnswer = {};
    try {
      if (identifiers.length > 0) {
        const target = conversationID!.slice(conversationType.length);
        answer = await (conversationType === TYPES.CONV_C2C
          ? this.deleteOneToOne(target, identifiers)
          : this.deleteInGroup(target, identifiers));
      }
    } catch (error) {
      const moreMessage = `messageIdentifiers: ${JSON.stringify(identifiers)}`;
      throw toChatError(functionName, error, { moreMessage });
    }
    this.markDeleted(messageList);
    this.showRest(answer);
    return { code: 0, data: { messageList } };
  }

  private deleteOneToOne(peer: string, MsgKeyList: string[]): Promise<DeleteMessagesAnswer> {
    const { buildAndSendPacket, getCurrentUserID } = this.core.common;
    return buildAndSendPacket({
      servcmd: "openim.delete_c2c_msg_ramble",
      data: { From_Account: getCurrentUserID(), To_Account: peer, MsgKeyList },
      timeout: LONG_BREAK_MS,
    });
  }

  private deleteInGroup(GroupId: string, Seqs: string[]): Promise<DeleteMessagesAnswer> {
    const { buildAndSendPacket, getCurrentUserID } = this.core.common;
    return buildAndSendPacket({
      servcmd: "group_open_http_svc.delete_group_ramble_msg_by_seq",
      data: { GroupId, Deleter_Account: getCurrentUserID(), Seqs },
      timeout: LONG_BREAK_MS,
    });
  }

  private markDeleted(messageList: readonly ChatMessage[]): void {
    const conversationID = messageList[0]?.conversationID;
    if (!conversationID) return;

    const deletedIDs = new Set(messageList.map(({ ID }) => ID));
    const held = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    for (const message of [...messageList, ...held]) {
      if (deletedIDs.has(message.ID)) message.isDeleted = true;
    }
    this.core.notificationCenter.emitInnerEvent(
      isTopic(conversationID) ? InnerEvent.TOPIC_MESSAGE_DELETED : InnerEvent.MESSAGE_DELETED,
      { conversationID, messageList },
    );
  }

  /**
   * When all that is held here is deleted, only the service knows what the list shows now. It knows as well how many of
   * the rest are unread.
   */
  private showRest({ SessionItem: [record] = [] }: DeleteMessagesAnswer): void {
    const { conversationStore } = this.core.appStore;
    const { conversationID = "", lastMessage } = (record && parseListedConversation(record)) ?? {};
    if (lastMessage && !conversationStore.getConversation(conversationID)?.lastMessage.type) {
      conversationStore.showLastMessage(conversationID, lastMessage);
    }
    showListedUnreadCount(conversationStore, conversationID, record);
  }
}

/** What only those online were sent is not at the service, and deleted with the rest. */
function selectMessages(messages: readonly ChatMessage[]) {
  const [first] = messages;
  const messageList: ChatMessage[] = [];
  const identifiers: string[] = [];
  for (const message of messages) {
    const isMeant =
      message.status === "success" &&
      message.conversationID === first.conversationID &&
      message.conversationType === first.conversationType;
    if (!isMeant) continue;

    if (!message._onlineOnlyFlag) {
      if (identifiers.length === MAX_DELETED_MESSAGES) break;
      identifiers.push(identify(message));
    }
    messageList.push(message);
  }
  return { messageList, identifiers };
}

function identify({ conversationType, sequence, random, time }: ChatMessage): string {
  return conversationType === TYPES.CONV_C2C ? `${sequence}_${random}_${time}` : String(sequence);
}
