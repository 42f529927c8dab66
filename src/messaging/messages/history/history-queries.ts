import type { MessageListPage } from "../../chat-instance.ts";
import type { ChatMessage } from "../chat-message.ts";
import type { C2cHistoryPage, GroupHistoryPage } from "./roaming-history.ts";
import type { Direction } from "./roaming-requests.ts";
import { ConversationKind } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import { answerWithLog } from "../../core/api/logged-answer.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import { MessageRefresh } from "./message-refresh.ts";
import { countMessagesBefore, isAt } from "./message-position.ts";

const PAGE_SIZE = 20;
const CONVERSATION_NOT_FOUND = 2500;

interface MessageListOptions {
  readonly conversationID: string;
  /** Where the last page began: a message's ID, or in groups also its sequence. */
  readonly nextReqMessageID?: string;
}

export interface HoppingOptions {
  readonly conversationID: string;
  /** Where a page of a group begins. */
  readonly sequence?: number;
  /** Where a one-to-one page begins, in seconds. */
  readonly time?: number;
  readonly direction?: number;
  readonly count?: number;
}

export interface HoppingPage {
  readonly messageList: ChatMessage[];
  readonly isCompleted: boolean;
  readonly nextMessageSeq?: number | "";
  readonly nextMessageTime?: number | "";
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
      throw toChatError("getMessageList", error, { moreMessage: this.describe(options) });
    }
  }

  /** These messages lie apart from the newest ones, so they are not kept among them. */
  async getMessageListHopping(options: HoppingOptions): Promise<ChatResponse<HoppingPage>> {
    const { conversationID, direction = 0, count = PAGE_SIZE } = options;
    if (direction !== 0 && direction !== 1) {
      throw toChatError(
        "getMessageListHopping",
        { message: "direction must be 0 or 1" },
        { moreMessage: this.describe(options) },
      );
    }

    const { isC2CConv, isGroupConv } = this.core.common;
    const request = { conversationID, direction, count: Math.min(count, PAGE_SIZE) } as const;
    let page: HoppingPage = { messageList: [], isCompleted: false, nextMessageSeq: "" };
    if (isGroupConv(conversationID)) {
      page = await this.hopInGroup({ ...request, sequence: options.sequence });
    } else if (isC2CConv(conversationID)) {
      page = await this.hopInC2C({ ...request, time: options.time });
    }
    return { code: 0, data: page };
  }

  async clearHistoryMessage(
    conversationID: string,
  ): Promise<ChatResponse<{ conversationID: string }>> {
    const { appStore, apiMap, common, message } = this.core;
    const { conversationStore } = appStore;
    const details = { moreMessage: `convID:${conversationID}` };
    if (!conversationStore.getConversation(conversationID)) {
      throw toChatError("clearHistoryMessage", { errorCode: CONVERSATION_NOT_FOUND }, details);
    }

    const isC2C = common.isC2CConv(conversationID);
    const target = conversationID.replace(isC2C ? TYPES.CONV_C2C : TYPES.CONV_GROUP, "");
    try {
      await (apiMap as ReadOperations).setMessageRead?.({ conversationID });
      await common.buildAndSendPacket({
        servcmd: "recentcontact.clear_msg",
        data: {
          From_Account: common.getCurrentUserID(),
          ...(isC2C
            ? { Type: ConversationKind.C2C, To_Account: target }
            : { Type: ConversationKind.GROUP, ToGroupid: target }),
        },
      });
    } catch (error) {
      throw toChatError("clearHistoryMessage", error, details);
    }

    message.messageHistory.forgetConversation(conversationID);
    conversationStore.showLastMessage(conversationID, undefined, { needSort: true });
    return answerWithLog({ conversationID }, `convID:${conversationID}`);
  }

  /** The last page of the messages in front of an anchor. */
  private readPage(conversationID: string, messages: readonly ChatMessage[]): MessageListPage {
    const messageList = messages.slice(-PAGE_SIZE);
    const isCompleted =
      messages.length <= PAGE_SIZE &&
      this.core.message.messageHistory.isHistoryMessageFetchCompleted(conversationID);
    const [first] = messageList;
    const isGroup = this.core.common.isGroupConv(conversationID);
    const anchor = isGroup ? String(first?.sequence ?? "") : (first?.ID ?? "");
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
      this.emitFetched(messageList);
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
    this.emitFetched(newMessages);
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

  private async hopInGroup(request: {
    conversationID: string;
    direction: Direction;
    count: number;
    sequence?: number;
  }): Promise<HoppingPage> {
    const { messageDataHandler, messageHistory } = this.core.message;
    const page = await messageHistory.getGroupRoamingMessagesByAnchor(request);
    if (!page) return { messageList: [], isCompleted: false, nextMessageSeq: "" };

    const { messageList, invisibleSequenceList: invisible } = page;
    messageDataHandler.storeSparseMessageList(messageList);
    this.emitFetched(messageList);
    if (request.direction === TYPES.Direction.FORWARD) {
      const next = page.nextReqMessageIDFromServer;
      const isCompleted = page.hasNoMoreHistoryMessage && next < 1;
      return { messageList, isCompleted, nextMessageSeq: isCompleted ? "" : next };
    }

    // Only a page behind the newest message doesn't reach the sequence that was asked for.
    const isCompleted = !page.hasNoMoreHistoryMessage;
    const newest = Math.max(messageList.at(-1)?.sequence ?? 0, invisible.at(-1) ?? 0);
    return {
      messageList: messageList.filter(({ sequence }) => sequence >= (request.sequence ?? 0)),
      isCompleted,
      nextMessageSeq: isCompleted ? "" : newest + 1,
    };
  }

  private async hopInC2C(request: {
    conversationID: string;
    direction: Direction;
    count: number;
    time?: number;
  }): Promise<HoppingPage> {
    const { messageDataHandler, messageHistory } = this.core.message;
    // One more than is shown: the next page begins with it.
    const page = await messageHistory.getC2CRoamingMessagesByAnchor({
      ...request,
      count: request.count + 1,
    });
    if (!page) return { messageList: [], isCompleted: false, nextMessageTime: "" };

    this.emitFetched(page.messageList);
    const isCompleted = page.hasNoMoreHistoryMessage;
    const isForward = request.direction === TYPES.Direction.FORWARD;
    let messageList = page.messageList;
    if (!isCompleted) messageList = isForward ? messageList.slice(1) : messageList.slice(0, -1);
    messageDataHandler.storeSparseMessageList(messageList);
    await this.messageRefresh.updatePeerReadState(messageList, request.conversationID);
    return {
      messageList,
      isCompleted,
      nextMessageTime: isCompleted ? "" : page.lastMessageTime,
    };
  }

  private emitFetched(messages: readonly ChatMessage[]): void {
    const { notificationCenter } = this.core;
    notificationCenter.emitInnerEvent(InnerEvent.HISTORY_MESSAGE_FETCHED, messages);
  }

  private describe(options: object): string {
    return `options: ${safeStringify(options)}`;
  }
}

/** There only while the Conversation plug-in is installed. */
interface ReadOperations {
  setMessageRead?(options: { conversationID: string }): Promise<unknown>;
}

function createEmptyPage(): MessageListPage {
  return { messageList: [], isCompleted: false, nextReqMessageID: "" };
}
