import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isPlainObject } from "../core/utils/value-kinds.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";

/** A field that is left out, or that is of another kind, lets every conversation through. */
interface ConversationFilter {
  readonly type?: string;
  /** 0 finds those without a mark. */
  readonly markType?: number;
  /** The user's own group of conversations; the empty text finds those in none. */
  readonly groupName?: string;
  readonly hasUnreadCount?: boolean;
  readonly hasGroupAtInfo?: boolean;
}

interface ConversationListResult {
  readonly conversationList: ChatConversation[];
  /** False while the service's list is still on its way. */
  readonly isSyncCompleted: boolean;
}

export class GetConversationList {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  /** All conversations, those with the given IDs, or those that pass a filter; always in the list's order. */
  async getConversationList(
    selection?: readonly string[] | ConversationFilter,
  ): Promise<ChatResponse<ConversationListResult>> {
    const conversationList = select(this.list.getLocalConversationList(), selection);
    const isSyncCompleted = this.core.conversation.syncConversationHandler.isSyncCompleted();
    const data = { conversationList, isSyncCompleted };
    return answerWithLog(data, `count:${conversationList.length}`);
  }
}

export class GetTotalUnreadMessageCount {
  constructor(private readonly list: ConversationDataHandler) {}

  getTotalUnreadMessageCount(): number {
    return this.list.getTotalUnreadMessageCount();
  }
}

function select(conversations: ChatConversation[], selection: unknown): ChatConversation[] {
  if (selection === undefined) return conversations;

  if (Array.isArray(selection)) {
    const conversationIDs = new Set<unknown>(selection);
    return conversations.filter(({ conversationID }) => conversationIDs.has(conversationID));
  }
  return isPlainObject(selection)
    ? conversations.filter((conversation) => passes(conversation, selection))
    : [];
}

function passes(conversation: ChatConversation, filter: ConversationFilter): boolean {
  const { type, markType, groupName, hasUnreadCount, hasGroupAtInfo } = filter;
  const { markList, conversationGroupList, unreadCount, groupAtInfoList } = conversation;
  const isTypeWanted =
    (type !== TYPES.CONV_C2C && type !== TYPES.CONV_GROUP) || conversation.type === type;
  return (
    isTypeWanted &&
    (typeof markType !== "number" || holds(markList, markType)) &&
    (typeof groupName !== "string" || holds(conversationGroupList, groupName)) &&
    (typeof hasUnreadCount !== "boolean" || unreadCount > 0 === hasUnreadCount) &&
    (typeof hasGroupAtInfo !== "boolean" || groupAtInfoList.length > 0 === hasGroupAtInfo)
  );
}

/** 0 and the empty text stand for an empty list. */
function holds<Item>(list: readonly Item[], item: Item): boolean {
  return item ? list.includes(item) : list.length === 0;
}
