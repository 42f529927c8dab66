import type { MessageListPage } from "../../chat-instance.ts";
import type { ChatMessage } from "../chat-message.ts";
import type { C2cHistoryPage, GroupHistoryPage } from "./roaming-history.ts";
import type { ChatResponse } from "../../records.ts";
import { answerWithLog } from "../../core/api/logged-answer.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { isLostLogin, isNetworkFailure } from "../../core/errors/interruptions.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import { MessageRefresh } from "./message-refresh.ts";
import { countMessagesBefore, isAt } from "./message-position.ts";

export const PAGE_SIZE = 20;

interface MessageListOptions {
  readonly conversationID: string;
  /** Where the last page began: a message's ID, or in groups also its sequence. */
  readonly nextReqMessageID?: string;
}

/** Pages of messages for the application: from what is held here when that is enough, else from the service. */
export class HistoryMessageQuery {
  private readonly messageRefresh: MessageRefresh;
  /** Where the service goes on in front of a message with which a list begins. */
  private readonly anchorsInFront = new WeakMap<ChatMessage, string>();

  constructor(private readonly core: PluginCore) {
    this.messageRefresh = new MessageRefresh(core);
  }

  async getMessageList(options: MessageListOptions): Promise<ChatResponse<MessageListPage>> {
    const { conversationID, nextReqMessageID: anchor } = options;
    if (conversationID === TYPES.CONV_SYSTEM) {
      return { code: 0, data: createEmptyPage() };
    }

    const { messageDataHandler, messageHistory } = this.core.message;
    const messages = messageDataHandler.getLocalMessageList(conversationID);
    const countBefore = anchor ? countMessagesBefore(messages, anchor) : messages.length;
    const isHeldHere =
      countBefore >= PAGE_SIZE || messageHistory.isHistoryMessageFetchCompleted(conversationID);
    const log = `convID:${conversationID} nextReqMessageID:${anchor} local count:${countBefore}`;
    try {
      if (isHeldHere) {
        const page = this.readPage(conversationID, messages.slice(0, countBefore));
        await this.messageRefresh.refreshHeldMessages(conversationID, page.messageList);
        return answerWithLog(page, log);
      }

      const page = await this.fetchPage(options, countBefore);
      const sequences = page.messageList.map(({ sequence }) => sequence);
      return answerWithLog(page, log, JSON.stringify(sequences));
    } catch (error) {
      // The service tells nothing more about a group that the user has lost: what is held is all there is.
      const hasAnswered = !isNetworkFailure(error) && !isLostLogin(error);
      if (hasAnswered && this.isLostGroup(conversationID)) {
        const messageList = messages.slice(0, countBefore);
        return { code: 0, data: { ...createEmptyPage(), messageList, isCompleted: true } };
      }
      throw toChatError("getMessageList", error, {
        moreMessage: `options: ${safeStringify(options)}`,
      });
    }
  }

  private isLostGroup(conversationID: string): boolean {
    const { appStore, common } = this.core;
    const groupID = conversationID.slice(TYPES.CONV_GROUP.length);
    return common.isGroupConv(conversationID) && !appStore.groupStore.getGroup(groupID);
  }

  /** The last page of the messages in front of an anchor. */
  private readPage(conversationID: string, messages: readonly ChatMessage[]): MessageListPage {
    const messageList = messages.slice(-PAGE_SIZE);
    const isCompleted =
      messages.length <= PAGE_SIZE &&
      this.core.message.messageHistory.isHistoryMessageFetchCompleted(conversationID);
    const [first] = messageList;
    // A message that only those online were sent shares its number with the one before it.
    const isNumbered = this.core.common.isGroupConv(conversationID) && !first?._onlineOnlyFlag;
    const anchor = isNumbered ? String(first?.sequence ?? "") : (first?.ID ?? "");
    return { messageList, isCompleted, nextReqMessageID: isCompleted ? "" : anchor };
  }

  private async fetchPage(
    { conversationID, nextReqMessageID: anchor }: MessageListOptions,
    countBefore: number,
  ): Promise<MessageListPage> {
    const page = await this.fetchOlderMessages(conversationID, anchor);
    if (!page) return createEmptyPage();

    const { messageList } = page;
    const isCompleted = page.hasNoMoreHistoryMessage;
    const nextReqMessageID = isCompleted ? "" : String(page.nextReqMessageIDFromServer);
    if (anchor && !this.isStillInList(conversationID, anchor)) {
      announceFetched(this.core, messageList);
      return { messageList, isCompleted, nextReqMessageID };
    }

    const { messageDataHandler, messageHistory } = this.core.message;
    const newMessages = messageDataHandler.prependLocalMessageList({ conversationID, messageList });
    if (isCompleted) messageHistory.completedHistoryConversations.add(conversationID);
    // Messages that come while this waits belong to the newest page, and to no other.
    const readPage = () => {
      const messages = messageDataHandler.getLocalMessageList(conversationID);
      return anchor ? messages.slice(0, newMessages.length + countBefore) : messages;
    };
    const [first] = readPage();
    if (first) this.anchorsInFront.set(first, nextReqMessageID);
    this.messageRefresh.markLocalMessagesRead(conversationID);
    await this.messageRefresh.refreshC2CMessages(conversationID, readPage());
    await this.messageRefresh.fillRevokerInfo(readPage());
    announceFetched(this.core, newMessages);
    return { messageList: readPage(), isCompleted, nextReqMessageID };
  }

  /**
   * The list may have begun anew since the anchor was given, after a long interruption. A page from further back
   * would then stand in front of it as if nothing were missing.
   */
  private isStillInList(conversationID: string, anchor: string): boolean {
    const messages = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    return (
      messages.some((message) => isAt(message, anchor)) ||
      (messages.length > 0 && this.anchorsInFront.get(messages[0]) === anchor)
    );
  }

  private async fetchOlderMessages(
    conversationID: string,
    anchor?: string,
  ): Promise<C2cHistoryPage | GroupHistoryPage | undefined> {
    const { common, message } = this.core;
    const request = { conversationID, count: PAGE_SIZE };
    if (common.isC2CConv(conversationID)) {
      return message.messageHistory.getC2CRoamingMessagesByAnchor({
        ...request,
        messageID: anchor,
      });
    }
    if (!common.isGroupConv(conversationID)) return undefined;

    const sequence = anchor?.includes("-")
      ? message.messageDataHandler.findMessage(anchor)?.sequence
      : Number(anchor) || undefined;
    return message.messageHistory.getGroupRoamingMessagesByAnchor({ ...request, sequence });
  }
}

export function announceFetched(core: PluginCore, messages: readonly ChatMessage[]): void {
  core.notificationCenter.emitInnerEvent(InnerEvent.HISTORY_MESSAGE_FETCHED, messages);
}

function createEmptyPage(): MessageListPage {
  return { messageList: [], isCompleted: false, nextReqMessageID: "" };
}
