/*
 * Fetches one page of messages from a given point in a conversation, in either direction, and
 * tells where the next page begins. Groups are paged by sequence and one-to-one chats by time, so
 * each has its own path and its own field for the next position. Both paths ask the service each
 * time, store the result as a sparse list apart from the continuous one, and announce what was
 * fetched. To go on, the caller passes the returned position back with the same direction.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import type { ChatResponse } from "../../records.ts";
import type { ChatMessage } from "../chat-message.ts";
import { announceFetched, PAGE_SIZE } from "./history-queries.ts";
import { MessageRefresh } from "./message-refresh.ts";
import type { Direction } from "./roaming-requests.ts";

export interface HoppingOptions {
  readonly conversationID: string;
  /** Where a page of a group begins. */
  readonly sequence?: number;
  /** Where a one-to-one page begins, in seconds. */
  readonly time?: number;
  /**
   * 0 when left out; other values than 0 and 1 are refused before a request is made.
   */
  readonly direction?: number;
  /**
   * At most PAGE_SIZE: with a limit of 20, asking for 50 gives 20.
   */
  readonly count?: number;
}

export interface HoppingPage {
  readonly messageList: ChatMessage[];
  readonly isCompleted: boolean;
  /**
   * Set for groups, as nextMessageTime is for one-to-one chats. An empty string means there is no
   * position to go on from, either because the end is reached or because no page came; isCompleted
   * tells the two apart.
   */
  readonly nextMessageSeq?: number | "";
  readonly nextMessageTime?: number | "";
}

/** Pages around some older message, such as one that was quoted or found. Loaded with the first jump. */
export class MessageHopping {
  private readonly messageRefresh: MessageRefresh;

  constructor(private readonly core: PluginCore) {
    this.messageRefresh = new MessageRefresh(core);
  }

  /** These messages lie apart from the newest ones, so they are not kept among them. */
  async getMessageListHopping(options: HoppingOptions): Promise<ChatResponse<HoppingPage>> {
    const { conversationID, direction = 0, count = PAGE_SIZE } = options;
    if (direction !== 0 && direction !== 1) {
      throw toChatError(
        "getMessageListHopping",
        { message: "direction must be 0 or 1" },
        { moreMessage: `options: ${safeStringify(options)}` },
      );
    }

    const { isC2CConv, isGroupConv } = this.core.common;
    const request = { conversationID, direction, count: Math.min(count, PAGE_SIZE) } as const;
    // Stays the answer for a conversation that is neither a group nor one-to-one: an empty page
    // with code 0.
    let page: HoppingPage = { messageList: [], isCompleted: false, nextMessageSeq: "" };
    if (isGroupConv(conversationID)) {
      page = await this.hopInGroup({ ...request, sequence: options.sequence });
    } else if (isC2CConv(conversationID)) {
      page = await this.hopInC2C({ ...request, time: options.time });
    }
    return { code: 0, data: page };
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
    announceFetched(this.core, messageList);
    if (request.direction === TYPES.Direction.FORWARD) {
      const next = page.nextReqMessageIDFromServer;
      // Both signs are needed. If the service reports no more messages but the next sequence is
      // 35, the page is not completed and 35 is handed out.
      const isCompleted = page.hasNoMoreHistoryMessage && next < 1;
      return { messageList, isCompleted, nextMessageSeq: isCompleted ? "" : next };
    }

    // Only a page behind the newest message doesn't reach the sequence that was asked for.
    const isCompleted = !page.hasNoMoreHistoryMessage;
    // Messages that the user can't see use up numbers too. With 40 as the last visible and 42 as
    // the last invisible one, the next page begins at 43; without the second list it would begin
    // at 41 and cover those numbers again. Only the last entries are read, so both lists must be
    // in ascending order.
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

    announceFetched(this.core, page.messageList);
    const isCompleted = page.hasNoMoreHistoryMessage;
    const isForward = request.direction === TYPES.Direction.FORWARD;
    let messageList = page.messageList;
    // The extra message lies at the far end: the oldest when going forward, the newest when going
    // backward. For a count of 20, 21 are requested and 20 are kept. On a completed page no next
    // page would show it, so nothing is cut off.
    if (!isCompleted) messageList = isForward ? messageList.slice(1) : messageList.slice(0, -1);
    messageDataHandler.storeSparseMessageList(messageList);
    await this.messageRefresh.updatePeerReadState(messageList, request.conversationID);
    return {
      messageList,
      isCompleted,
      nextMessageTime: isCompleted ? "" : page.lastMessageTime,
    };
  }
}
