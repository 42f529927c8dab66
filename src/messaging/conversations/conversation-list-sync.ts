import { LatestCall, readNumber } from "#common";

import { ChatCore } from "../core/client-hub.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { registerWorkflowStep } from "../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { ConversationItem } from "./chat-conversation.ts";
import type { CommandAnswer } from "../protocol/index.ts";
import { parseListedConversation } from "./listed-conversation.ts";
import { readRecords } from "../messages/receiving/received-message.ts";

/** Where in the service's list the next page begins. */
const START = { TimeStamp: 0, StartIndex: 0, TopTimeStamp: 0, TopStartIndex: 0 };

type Page = CommandAnswer<"recentcontact.page_get">;

/** Fetches the conversation list: whole after a login, and what has changed since after a reconnection. */
export class SyncConversationHandler {
  private position = START;
  private isCompleted = false;
  /** By their IDs, those that this sync has fetched, and earlier ones that did not come to their end. */
  private readonly fetched = new Map<string, ConversationItem>();
  /** A new sync takes the place of a running one, and a logout ends it. */
  private readonly syncs = new LatestCall();

  init(): void {
    const { SYNC_SERVER_INFO_AFTER_LOGIN, SYNC_SERVER_INFO_AFTER_RE_ONLINE } = WORKFLOW_NAME;
    const { CONVERSATION_LIST_SYNC, CONVERSATION_RECOVER } = WORKFLOW_STEP;
    registerWorkflowStep(SYNC_SERVER_INFO_AFTER_LOGIN, CONVERSATION_LIST_SYNC, () => {
      this.reset();
      return this.sync();
    });
    registerWorkflowStep(SYNC_SERVER_INFO_AFTER_RE_ONLINE, CONVERSATION_RECOVER, () => this.sync());

    ChatCore.notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    ChatCore.notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
    ChatCore.ssoLog.debug("SyncConversationHandler.init");
  }

  isSyncCompleted(): boolean {
    return this.isCompleted;
  }

  /**
   * A page that fails ends the sync; the next one goes on from there. After an interruption it begins behind the new
   * log-in, with which older news come: a deletion would take away what an earlier answer has brought since.
   */
  private async sync(): Promise<{ conversationList: ConversationItem[] } | undefined> {
    const method = "_syncConversationList";
    const isLatest = this.syncs.begin();
    this.isCompleted = false;
    ChatCore.ssoLog.debug(method, "start");
    try {
      while (!this.isCompleted) {
        const page = await buildAndSendPacket({
          servcmd: "recentcontact.page_get",
          data: {
            AssistFlags: 31,
            MsgAssistFlags: 15,
            OrderType: 1,
            From_Account: getCurrentUserID(),
            ...this.position,
          },
          canResend: false,
        });
        if (!isLatest()) return undefined;

        this.takePage(page);
      }
    } catch (error) {
      if (!isLatest()) return undefined;

      const failure = toChatError(method, error);
      ChatCore.ssoLog.error(method, `fail ${failure.message}`, { error: failure });
      return undefined;
    }
    const conversationList = [...this.fetched.values()];
    this.fetched.clear();
    ChatCore.ssoLog.info(method, `success count:${conversationList.length}`);
    return { conversationList };
  }

  private takePage(page: Page): void {
    const conversations: ConversationItem[] = [];
    readRecords(page.SessionItem, (record) => {
      const conversation = parseListedConversation(record);
      if (!conversation) return;

      conversations.push(conversation);
      this.fetched.set(conversation.conversationID ?? "", conversation);
    });

    const hasMoved = this.move(page);
    // Asking again for the same page would never end.
    this.isCompleted = page.CompleteFlag === 1 || !hasMoved;
    ChatCore.notificationCenter.emitInnerEvent(InnerEvent.SYNC_CONVERSATION_LIST, {
      conversationUpdateFieldList: conversations,
    });
  }

  /** Answers whether the next page is another one. */
  private move(page: Page): boolean {
    const before = this.position;
    this.position = {
      TimeStamp: readNumber(page.TimeStamp) ?? before.TimeStamp,
      StartIndex: readNumber(page.StartIndex) ?? before.StartIndex,
      TopTimeStamp: readNumber(page.TopTimeStamp) ?? before.TopTimeStamp,
      TopStartIndex: readNumber(page.TopStartIndex) ?? before.TopStartIndex,
    };
    const keys = Object.keys(before) as (keyof typeof before)[];
    return keys.some((key) => this.position[key] !== before[key]);
  }

  private reset(): void {
    this.syncs.cancel();
    this.position = START;
    this.isCompleted = false;
    this.fetched.clear();
  }
}
