import { readNumber } from "#common";

import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import type {
  C2cHistoryAnswer,
  GroupHistoryAnswer,
  GroupMessageRecord,
} from "../../protocol/index.ts";
import type { ChatMessage } from "../chat-message.ts";
import { filterValidMessages } from "../parsing/received-messages.ts";
import {
  createC2cMessage,
  createGroupMessage,
  readRecords,
} from "../receiving/received-message.ts";
import {
  type Direction,
  getC2CRoamingMessagesByAnchor,
  getGroupRoamingMessagesByAnchor,
} from "./roaming-requests.ts";

const { FORWARD, BACKWARD } = TYPES.Direction;
const ALL_OLDER_MESSAGES_SENT = 2;

export interface C2cHistoryPage {
  /** Oldest first. */
  readonly messageList: ChatMessage[];
  readonly nextReqMessageIDFromServer: string;
  readonly lastMessageTime: number;
  readonly hasNoMoreHistoryMessage: boolean;
}

export interface GroupHistoryPage {
  /** Oldest first. */
  readonly messageList: ChatMessage[];
  /** Of messages that the user may not see, ascending. */
  readonly invisibleSequenceList: readonly number[];
  readonly nextReqMessageIDFromServer: number;
  /** Towards newer messages: whether the page reaches the sequence that was asked for. */
  readonly hasNoMoreHistoryMessage: boolean;
  readonly serverGroupTipList: readonly GroupMessageRecord[];
}

interface PagePosition {
  readonly messageKey: string;
  readonly lastMessageTime: number;
}

/** Fetches the messages that the service keeps, page by page. */
export class MessageHistory {
  /** The conversations that are here from their first message on. */
  readonly completedHistoryConversations = new Set<string>();

  /** Where the next older page of a one-to-one conversation begins. */
  private readonly fetchAnchors = new Map<string, PagePosition>();

  async getC2CRoamingMessagesByAnchor({
    conversationID,
    count,
    messageID,
    time,
    direction = FORWARD,
    shouldMarkCompleted = false,
  }: {
    conversationID: string;
    count: number;
    messageID?: string;
    time?: number;
    direction?: Direction;
    shouldMarkCompleted?: boolean;
  }): Promise<C2cHistoryPage | undefined> {
    try {
      const answer = await requestC2CPage({
        ...this.getPosition(conversationID, messageID, time),
        peerAccount: conversationID.replace(TYPES.CONV_C2C, ""),
        count,
        direction,
      });
      if (!answer) return undefined;

      const { MsgKey: messageKey, LastMsgTime: lastMessageTime } = answer;
      // A jump, or the filling of a gap, must not move the place where scrolling back goes on.
      if (!time && direction === FORWARD) {
        this.fetchAnchors.set(conversationID, { messageKey, lastMessageTime });
      }

      const messages: ChatMessage[] = [];
      readRecords(answer.MsgList, (record) => messages.push(createC2cMessage(record)));
      const messageList = filterValidMessages(messages);
      const hasNoMoreHistoryMessage = answer.Complete === 1;
      if (hasNoMoreHistoryMessage && shouldMarkCompleted) {
        this.completedHistoryConversations.add(conversationID);
      }
      return {
        messageList,
        // A page on which nothing can be shown still leads on to the next one.
        nextReqMessageIDFromServer: messageList[0]?.ID ?? messageID ?? "",
        lastMessageTime,
        hasNoMoreHistoryMessage,
      };
    } catch (error) {
      ChatCore.ssoLog.debug("getC2CRoamingMessagesByAnchor", safeStringify(error));
      throw error;
    }
  }

  async getGroupRoamingMessagesByAnchor({
    conversationID,
    count,
    direction = FORWARD,
    sequence,
    messageSequenceList,
    shouldMarkCompleted = false,
    getType,
  }: {
    conversationID: string;
    count: number;
    direction?: Direction;
    sequence?: number;
    messageSequenceList?: readonly number[];
    shouldMarkCompleted?: boolean;
    getType?: number;
  }): Promise<GroupHistoryPage | undefined> {
    const groupID = conversationID.replace(TYPES.CONV_GROUP, "");
    const isTowardsNewer = direction === BACKWARD;
    if (isTowardsNewer && !Number.isFinite(sequence)) return createEmptyGroupPage();

    const messageSequence = isTowardsNewer ? Number(sequence) + count - 1 : sequence;
    let answer: GroupHistoryAnswer | undefined;
    try {
      const page = { groupID, count, messageSequence, messageSequenceList, getType };
      answer = await requestGroupPage(page, isTowardsNewer ? Number(sequence) : undefined);
    } catch (error) {
      throw toChatError("getGroupRoamingMessagesByAnchor", error);
    }
    if (!answer) return undefined;

    const { IsFinished, NextReqMsgSeq, InvisibleMsgSeq = [] } = answer;
    const messages: ChatMessage[] = [];
    const serverGroupTipList: GroupMessageRecord[] = [];
    readRecords(answer.RspMsgList, (record) => {
      if (record.From_Account === TYPES.CONV_SYSTEM) serverGroupTipList.push(record);
      messages.push(createGroupMessage(record));
    });
    messages.reverse();
    const { ssoLog } = ChatCore;
    ssoLog.info(
      "getGroupRoamingMessagesByAnchor",
      `groupID:${groupID} sequence:${sequence} requested:${messageSequence} direction:${direction} isFinished:${IsFinished} next:${NextReqMsgSeq} count:${messages.length} invisible:${InvisibleMsgSeq}`,
    );

    const newest = Math.max(messages.at(-1)?.sequence ?? 0, InvisibleMsgSeq.at(-1) ?? 0);
    const hasNoMoreHistoryMessage = isTowardsNewer
      ? newest >= Number(sequence)
      : IsFinished === ALL_OLDER_MESSAGES_SENT;
    if (hasNoMoreHistoryMessage && shouldMarkCompleted) {
      this.completedHistoryConversations.add(conversationID);
    }
    return {
      messageList: filterValidMessages(messages),
      invisibleSequenceList: InvisibleMsgSeq,
      nextReqMessageIDFromServer: readNumber(NextReqMsgSeq) ?? 0,
      hasNoMoreHistoryMessage,
      serverGroupTipList,
    };
  }

  isHistoryMessageFetchCompleted(conversationID: string): boolean {
    return this.completedHistoryConversations.has(conversationID);
  }

  /** Nothing of the conversation is held any more: the next look at its messages asks the service. */
  forgetConversation(conversationID: string): void {
    ChatCore.message.messageDataHandler.deleteConversationMessageList(conversationID);
    this.completedHistoryConversations.delete(conversationID);
    this.fetchAnchors.delete(conversationID);
  }

  reset(): void {
    this.fetchAnchors.clear();
    this.completedHistoryConversations.clear();
  }

  private getPosition(conversationID: string, messageID = "", time = 0): PagePosition {
    if (time) return { lastMessageTime: time, messageKey: "" };

    const lastPage = messageID ? this.fetchAnchors.get(conversationID) : undefined;
    if (lastPage) return lastPage;

    const message = messageID ? ChatCore.message.messageDataHandler.findMessage(messageID) : null;
    return { lastMessageTime: message?.time ?? 0, messageKey: "" };
  }
}

/**
 * A page that begins at a time holds at least all of that second, however much was said in it: whoever goes on at
 * the time where a page ends would get the same page for ever.
 */
async function requestC2CPage(
  request: Parameters<typeof getC2CRoamingMessagesByAnchor>[0],
): Promise<C2cHistoryAnswer | undefined> {
  let page = await getC2CRoamingMessagesByAnchor(request);
  const { lastMessageTime: time, messageKey } = request;
  while (page && time && !messageKey && page.LastMsgTime === time && page.Complete !== 1) {
    const next = await getC2CRoamingMessagesByAnchor({ ...request, messageKey: page.MsgKey });
    if (!next || next.MsgKey === page.MsgKey) break;

    const records = [page.MsgList, next.MsgList];
    if (request.direction === FORWARD) records.reverse();
    page = { ...next, MsgList: records.flat() };
  }
  return page;
}

/**
 * The service leaves out what makes a page too long, from its oldest message on. A page towards newer messages has to
 * begin at a certain one, or those between it and the last page would never show.
 */
async function requestGroupPage(
  request: Parameters<typeof getGroupRoamingMessagesByAnchor>[0],
  oldest = Infinity,
): Promise<GroupHistoryAnswer | undefined> {
  let page = await getGroupRoamingMessagesByAnchor(request);
  while (page && page.NextReqMsgSeq >= oldest && page.IsFinished !== ALL_OLDER_MESSAGES_SENT) {
    const { NextReqMsgSeq: messageSequence, RspMsgList, InvisibleMsgSeq = [] } = page;
    const count = messageSequence - oldest + 1;
    const rest = await getGroupRoamingMessagesByAnchor({ ...request, messageSequence, count });
    if (!rest || rest.NextReqMsgSeq >= messageSequence) break;

    page = {
      ...rest,
      RspMsgList: [...RspMsgList, ...rest.RspMsgList],
      InvisibleMsgSeq: [...(rest.InvisibleMsgSeq ?? []), ...InvisibleMsgSeq],
    };
  }
  return page;
}

function createEmptyGroupPage(): GroupHistoryPage {
  return {
    messageList: [],
    invisibleSequenceList: [],
    nextReqMessageIDFromServer: 0,
    hasNoMoreHistoryMessage: false,
    serverGroupTipList: [],
  };
}
