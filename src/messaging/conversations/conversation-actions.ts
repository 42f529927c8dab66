/*
 * Ties conversation operations and news from the user's other devices to one conversation list.
 * `init` registers the operations, some with an object made at once and others with a loader, and
 * then subscribes to the pushes. A push is sorted by its kind and changes the shared list or the
 * core's conversation store. Where history was cleared or messages were deleted, an outer event
 * follows, so that the application hears of it after the change.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { EVENT, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { toRemindType } from "../core/shared/remind-types.ts";
import { messageIDOf } from "../messages/message-addresses.ts";
import {
  ConversationKind,
  ConvModifyPushType,
  type ConversationDeletedPush,
  type ConversationPinnedPush,
  type MessagesDeletedPush,
  type OwnGroupReadPush,
  type OwnReadPush,
  type PushedConversation,
  type RemindTypePush,
} from "../protocol/index.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { GetConversationList, GetTotalUnreadMessageCount } from "./conversation-queries.ts";
import { SetConversationDraft } from "./drafts.ts";
import { parseListedConversation, showListedUnreadCount } from "./listed-conversation.ts";
import { SetMessageRead } from "./read-state.ts";
import { listen } from "./subscriptions.ts";

/**
 * One entry of a `RecentContactMod` array, whichever push it came with. `PushType` tells the kinds
 * apart and lets the switch below narrow the type.
 */
type ConversationChange = (
  | ConversationDeletedPush
  | ConversationPinnedPush
  | MessagesDeletedPush
)["RecentContactMod"][number];

type ClearedConversations =
  ConversationDeletedPush["RecentContactMod"][0]["RecentContactDeleteItem"];

/** What users do with conversations, on this device and, as the service tells, on their others. */
export class ConversationAction {
  /**
   * Kept as a field, unlike the other operations, because the push handlers need the same object
   * for what was read on another device.
   */
  private readonly messageRead: SetMessageRead;

  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {
    this.messageRead = new SetMessageRead(core, list);
  }

  init(): void {
    const { core, list } = this;
    this.messageRead.init();
    this.offer("getConversationList", new GetConversationList(core, list));
    // The module is imported only when `load` runs, which keeps its code out of what a page loads
    // first. A static import of the same file would undo that. `core` and `list` are captured
    // here, so the late object works on the same list as the others.
    core.helper.registerLateApi({
      apiNames: ["getConversationProfile"],
      load: async () =>
        new (await import("./conversation-profile.ts")).GetConversationProfile(core, list),
    });
    this.offer("getTotalUnreadMessageCount", new GetTotalUnreadMessageCount(list));
    core.helper.registerLateApi({
      apiNames: ["pinConversation"],
      load: async () => new (await import("./pinning.ts")).PinConversation(core, list),
    });
    core.helper.registerLateApi({
      apiNames: ["deleteConversation"],
      load: async () => new (await import("./deletion.ts")).DeleteConversation(core, list),
    });
    this.offer("setConversationDraft", new SetConversationDraft(core, list));
    core.helper.registerLateApi({
      apiNames: ["setMessageRemindType"],
      load: async () => new (await import("./remind-types.ts")).SetMessageRemindType(core, list),
    });

    listen(core, {
      pushes: {
        // One push can carry several changes; they are applied in the order in which they came.
        [InnerEventSubType.CONV_MODIFIED]: (item: { RecentContactMod: ConversationChange[] }) =>
          item.RecentContactMod.forEach((change) => this.handleConversationChange(change)),
        [InnerEventSubType.C2C_MESSAGE_READ_SYNC]: (item: OwnReadPush) =>
          this.messageRead.handleC2CMessageReadSync(item.C2cNotifyMsgArray),
        [InnerEventSubType.C2C_REMIND_TYPE_SYNC]: (item: RemindTypePush) =>
          this.handleC2CMessageRemindTypeSync(item.C2cNotifyMsgArray),
        [InnerEventSubType.GROUP_MESSAGE_READ_SYNC]: (item: OwnGroupReadPush) =>
          this.messageRead.handleGroupMessageReadSync(item.GroupTips),
      },
    });
  }

  /** The user has changed it on another device. For groups the Group plug-in hears of that. */
  private handleC2CMessageRemindTypeSync(notices: RemindTypePush["C2cNotifyMsgArray"]): void {
    for (const { MuteNotificationsSync: change } of notices) {
      // An entry without this notice or without users is skipped, and the loop goes on with the
      // next.
      if (!change?.To_Account) continue;

      // The push names bare users, the list knows conversations: "bob" becomes "C2Cbob".
      const conversationIDs = change.To_Account.map((userID) => `${TYPES.CONV_C2C}${userID}`);
      this.list.patchMessageRemindType(conversationIDs, toRemindType(change.MuteNotifications));
    }
  }

  /** The user has deleted or cleared them on another device. */
  private handleHistoryCleared({
    RecentContactList,
    StaysListed,
  }: Partial<ClearedConversations> = {}): void {
    const { appStore, message, notificationCenter } = this.core;
    const conversationIDs = readConversationIDs(RecentContactList);
    // Clearing keeps the entry and empties it: the history is forgotten first, then the store
    // shows the conversation as cleared. Without the flag the whole conversation leaves the list.
    if (StaysListed) {
      for (const conversationID of conversationIDs) {
        message.messageHistory.forgetConversation(conversationID);
        appStore.conversationStore.showClearedHistory(conversationID);
      }
    } else this.list.deleteLocalConversations(conversationIDs);

    // Sent after the changes above, for clearing and deleting alike.
    const name = EVENT.HISTORY_CLEARED;
    notificationCenter.emitOuterEvent(name, { name, data: conversationIDs });
  }

  /**
   * The type of `context` demands a method with exactly the registered name, so a misspelt name
   * does not compile.
   */
  private offer<Name extends string>(
    apiName: Name,
    context: Readonly<Record<Name, (...args: never[]) => unknown>>,
  ): void {
    this.core.helper.registerApi({ apiName, context });
  }

  private handleConversationChange(change: ConversationChange): void {
    // There is no default case: a change of another kind has no effect here.
    switch (change.PushType) {
      case ConvModifyPushType.CONV_DELETED:
        this.handleHistoryCleared(change.RecentContactDeleteItem);
        break;
      case ConvModifyPushType.CONV_PINED:
      case ConvModifyPushType.CONV_UNPINED:
        // Pinning and unpinning differ only in the flag, which is worked out from the push type.
        this.list.setPinned(
          readConversationIDs(change.RecentContactTopItem?.RecentContactList),
          change.PushType === ConvModifyPushType.CONV_PINED,
        );
        break;
      case ConvModifyPushType.MESSAGES_DELETED:
        this.handleMessagesDeleted(change);
    }
  }

  /** The user has deleted them on another device. */
  private handleMessagesDeleted({
    DeletedMessages: deleted,
    SessionItem: [record],
  }: MessagesDeletedPush["RecentContactMod"][0]): void {
    const { appStore, message, notificationCenter } = this.core;
    const messageIDs = deleted.map(messageIDOf);
    for (const messageID of messageIDs) {
      // Only messages held locally can be marked. The others are passed over here, but their IDs
      // are still in the event below.
      const held = message.messageDataHandler.findMessage(messageID);
      if (held) held.isDeleted = true;
    }

    // The record may be missing or may not give a conversation. Then there is no last message to
    // show, and the condition below is false.
    const { conversationID = "", lastMessage } = (record && parseListedConversation(record)) ?? {};
    const listed = appStore.conversationStore.getConversation(conversationID);
    const shown = listed?.lastMessage;
    // The news may be told again after an interruption: what has come since stays, and what was read is read.
    if (lastMessage && deleted.some(({ MsgTimeStamp: time }) => time === shown?.lastTime)) {
      // Replaces the last message only if a deleted one has the same time as the one shown. If 200
      // was deleted and 200 is shown, the service's last message takes over; if the one shown is
      // from 300, it stays.
      appStore.conversationStore.showLastMessage(conversationID, lastMessage);
    }
    showListedUnreadCount(appStore.conversationStore, conversationID, record, listed?.unreadCount);

    const name = EVENT.MESSAGES_DELETED;
    notificationCenter.emitOuterEvent(name, { name, data: messageIDs });
  }
}

/**
 * Turns pushed entries into the IDs used in the list: type 1 with `Peer_Account` "bob" gives
 * "C2Cbob", type 2 with `GroupId` "club" gives "GROUPclub". Whatever is not one-to-one is treated
 * as a group. A missing list counts as empty, so callers may pass an optional field as it is.
 */
function readConversationIDs(conversations: readonly PushedConversation[] = []): string[] {
  return conversations.map((conversation) =>
    conversation.Type === ConversationKind.C2C
      ? `${TYPES.CONV_C2C}${conversation.Peer_Account}`
      : `${TYPES.CONV_GROUP}${conversation.GroupId}`,
  );
}
