import { readNumber } from "#common";

import type { ChatMessage } from "../chat-message.ts";
import { createC2cMessage, readRecords } from "./received-message.ts";
import type {
  C2cMessageRecord,
  Flag,
  OfflineMessagesAnswer,
  OpenMention,
  PushBody,
  RevokedC2cMessage,
  RevokedC2cMessagePush,
} from "../../protocol/index.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";

const UnreadSyncFlag = { START_SYNC: 0, SYNCING: 1 } as const;
const UnreadSyncTrigger = { LOGIN_SUCCESS: 0, NEW_MESSAGE_RECEIVED: 1 } as const;

type Trigger = (typeof UnreadSyncTrigger)[keyof typeof UnreadSyncTrigger];
type RevokeNotice = { readonly EventArray: readonly RevokedC2cMessagePush[] };

/** Either how many messages are unread, or only that there are some since a time. */
interface UnreadConversation {
  readonly conversationID: string;
  readonly type: "C2C";
  unreadCount?: number;
  lastMsgTime?: number;
}

/** What the steps behind the sync go by. */
export interface UnreadSyncResult {
  /** Conversations that were not on the list yet when the service counted them. */
  readonly conversationUpdateFieldList: UnreadConversation[];
  readonly revokedMessageList: RevokedC2cMessage[];
  /** All that were fetched since the login, by message ID. */
  readonly unreadMessageMap: ReadonlyMap<string, ChatMessage>;
  readonly groupTipList: OpenMention[];
  /** After a reconnection: what the application has not heard of. */
  readonly messages?: ChatMessage[];
}

/** Fetches what happened one to one while the client was not connected, and how much of it is unread. */
class UnreadMessageSync {
  /** How far the service has told everything. */
  private _cookie = "";
  /** The next sync goes on where this one ends. */
  private lastSync: Promise<unknown> = Promise.resolve();
  private readonly _unreadDBMessageMap = new Map<string, ChatMessage>();
  private _localConversationIDListBeforeDisconnect: ReadonlySet<string> = new Set();

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, helper } = this.core;
    const { registerWorkflowStep } = helper;
    const step = WORKFLOW_STEP.UNREAD_MESSAGE_SYNC;
    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      step,
      this._syncUnreadDBMessageAfterLogin,
      this,
    );
    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      step,
      this._syncUnreadDBMessageAfterReOnline,
      this,
    );
    registerWorkflowStep(
      WORKFLOW_NAME.RECEIVE_C2C_NEW_MESSAGE,
      step,
      this._syncUnreadDBMessageAfterNewMessageReceived,
      this,
    );

    notificationCenter.subscribeInnerEvent(
      InnerEvent.SOCKET_DISCONNECTED,
      this._handleDisconnect,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this._reset, this);
  }

  private _syncUnreadDBMessageAfterLogin(): Promise<UnreadSyncResult> {
    return this._syncUnreadMessage(UnreadSyncTrigger.LOGIN_SUCCESS);
  }

  private async _syncUnreadDBMessageAfterReOnline(): Promise<UnreadSyncResult> {
    const messages: ChatMessage[] = [];
    const result = await this._syncUnreadMessage(UnreadSyncTrigger.LOGIN_SUCCESS, (page) =>
      messages.push(...this._handleNewMessageList(page)),
    );
    return { ...result, messages };
  }

  /** Answers at once, without a promise, unless the service says that more is waiting. */
  private _syncUnreadDBMessageAfterNewMessageReceived({
    data,
  }: {
    data: Pick<PushBody, "Flag">;
  }): Promise<UnreadSyncResult> | undefined {
    return data.Flag === 1
      ? this._syncUnreadMessage(UnreadSyncTrigger.NEW_MESSAGE_RECEIVED)
      : undefined;
  }

  private _syncUnreadMessage(
    trigger: Trigger,
    handlePage?: (messages: ChatMessage[]) => void,
  ): Promise<UnreadSyncResult> {
    const sync = this.lastSync.then(() => this.fetchAllPages(trigger, handlePage));
    this.lastSync = sync;
    return sync;
  }

  /** What was fetched before a failure counts; the next sync goes on from there. */
  private async fetchAllPages(
    trigger: Trigger,
    handlePage?: (messages: ChatMessage[]) => void,
  ): Promise<UnreadSyncResult> {
    const conversations = new Map<string, UnreadConversation>();
    const revokedMessageList: RevokedC2cMessage[] = [];
    const groupTipList: OpenMention[] = [];
    const { START_SYNC, SYNCING } = UnreadSyncFlag;
    let hasMore = true;
    for (let syncFlag: Flag = START_SYNC; hasMore; syncFlag = SYNCING) {
      const lastCookie = this._cookie;
      const page = await this.fetchUnreadMessages(syncFlag, trigger);
      if (!page) break;

      this._cookie = page.Cookie || "";
      // A service that repeats its cookie would be asked for ever.
      hasMore = readNumber(page.SyncFlag) === SYNCING && !["", lastCookie].includes(this._cookie);

      const messages: ChatMessage[] = [];
      readRecords(page.MsgList, (record) => {
        if (isRevokeNotice(record)) revokedMessageList.push(...readRevokedMessages(record));
        else messages.push(createC2cMessage(record));
      });
      for (const message of messages) {
        // The service may tell again what it has pushed.
        const isHeld = this.core.message.messageDataHandler.isInMessageList(message);
        if (!isHeld) this._unreadDBMessageMap.set(message.ID, message);
      }
      groupTipList.push(...(page.EventArray ?? []));
      this.countUnread(page, conversations);
      handlePage?.(messages);
    }

    return {
      conversationUpdateFieldList: [...conversations.values()],
      revokedMessageList,
      unreadMessageMap: this._unreadDBMessageMap,
      groupTipList,
    };
  }

  private async fetchUnreadMessages(
    syncFlag: Flag,
    trigger: Trigger,
  ): Promise<OfflineMessagesAnswer | undefined> {
    try {
      return await this.core.common.buildAndSendPacket({
        servcmd: "openim.getmsg",
        data: {
          Cookie: this._cookie,
          SyncFlag: syncFlag,
          IsOnlineSync: trigger,
          NeedAbstract: 1,
          NeedSignaling: 1,
          NeedCachedMsg: 1,
        },
      });
    } catch (error) {
      console.warn("The unread messages could not be fetched:", error);
      return undefined;
    }
  }

  /** The numbers hold for this very moment: what is received or read while further pages come changes them. */
  private countUnread(
    { C2CPairUnreadCount: counts, C2CRemainingUnreadCount: overflows }: OfflineMessagesAnswer,
    conversations: Map<string, UnreadConversation>,
  ): void {
    const { appStore, notificationCenter } = this.core;
    const { conversationStore } = appStore;
    const { CONV_C2C, CONV_SYSTEM } = TYPES;
    let isAnyChanged = false;
    readRecords(counts, ({ From_Account: userID, UnreadCount }) => {
      const conversationID = `${CONV_C2C}${userID}`;
      const unreadCount = readNumber(UnreadCount);
      if (userID === CONV_SYSTEM || unreadCount === undefined) return;

      if (conversationStore.getConversation(conversationID)) {
        const options = { emit: false };
        isAnyChanged =
          conversationStore.setUnreadCount(conversationID, unreadCount, options) || isAnyChanged;
      } else conversations.set(conversationID, { conversationID, type: CONV_C2C, unreadCount });
    });
    if (isAnyChanged) notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED);
    readRecords(overflows, ({ From_Account: userID, LastMsgTime }) => {
      const conversationID = `${CONV_C2C}${userID}`;
      if (userID === CONV_SYSTEM || conversations.has(conversationID)) return;

      const lastMsgTime = readNumber(LastMsgTime);
      conversations.set(conversationID, { conversationID, type: CONV_C2C, lastMsgTime });
    });
  }

  /** Answers the messages of a page, in their order, that the application is to be told of. */
  private _handleNewMessageList(messages: readonly ChatMessage[]): ChatMessage[] {
    const { messageDataHandler, messageReceiver } = this.core.message;
    const messagesByConversation = new Map<string, ChatMessage[]>();
    for (const message of messages) {
      messageReceiver.c2cMessageReceiver.updateMessageProfile(message);
      if (message._onlineOnlyFlag || !message.conversationID) continue;

      const list = messagesByConversation.get(message.conversationID);
      if (list) list.push(message);
      else messagesByConversation.set(message.conversationID, [message]);
    }

    const missed = new Set<ChatMessage>();
    for (const [conversationID, messageList] of messagesByConversation) {
      // Whoever writes for the first time is heard too, though the messages are fetched only when the chat is opened.
      const isContinued = this.isContinued(conversationID);
      const added = isContinued
        ? messageDataHandler.insertMissedMessages({ conversationID, messageList })
        : messageList.filter((message) => !messageDataHandler.isInMessageList(message));
      // Should one be recalled, it is known to be unread.
      if (!isContinued) messageDataHandler.storeSparseMessageList(added);
      const { conversationStore } = this.core.appStore;
      const shownTime =
        conversationStore.getConversation(conversationID)?.lastMessage.lastTime ?? 0;
      // Of the second that is shown, what is held knows which message is the last one, and the list without it.
      const known = isContinued
        ? messageDataHandler.getLocalMessageList(conversationID)
        : added.filter(({ time }) => time > shownTime);
      conversationStore.showMissedMessages(conversationID, known);
      for (const message of added) missed.add(message);
    }
    return messages.filter(
      (message) =>
        (missed.has(message) || message._onlineOnlyFlag) &&
        !messageDataHandler.isMessageSentByCurrentInstance(message),
    );
  }

  /** A list that begins with the missed messages would pretend that there is nothing older. */
  private isContinued(conversationID: string): boolean {
    const { appStore, message } = this.core;
    const { messageDataHandler, messageHistory } = message;
    if (messageHistory.isHistoryMessageFetchCompleted(conversationID)) return true;

    return (
      this._localConversationIDListBeforeDisconnect.has(conversationID) &&
      appStore.conversationStore.getConversation(conversationID) !== undefined &&
      messageDataHandler.getLocalMessageList(conversationID).length > 0
    );
  }

  private _handleDisconnect(): void {
    const conversationIDs = this.core.appStore.conversationStore.getConversationMap().keys();
    this._localConversationIDListBeforeDisconnect = new Set(conversationIDs);
  }

  private _reset(): void {
    this._cookie = "";
    this._unreadDBMessageMap.clear();
  }
}

export const UnreadMessageSynchronizer = {
  name: "UnreadMessageSynchronizer",

  install: (core: PluginCore): void => new UnreadMessageSync(core).start(),
};

function isRevokeNotice(record: C2cMessageRecord | RevokeNotice): record is RevokeNotice {
  const [first] = ("EventArray" in record && record.EventArray) || [];
  return first !== undefined && Object.hasOwn(first, "C2cNotifyMsgArray");
}

function readRevokedMessages({ EventArray: items }: RevokeNotice): RevokedC2cMessage[] {
  return items.flatMap((item) => {
    const revoked = item.C2cNotifyMsgArray[0]?.WithdrawC2cMsgNotify?.C2cWithdrawInfoArray;
    return Array.isArray(revoked) ? revoked : [];
  });
}
