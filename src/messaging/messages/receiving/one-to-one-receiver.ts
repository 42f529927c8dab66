/*
 * Takes pushed one-to-one messages into the client, applies pushed changes, and delays telling
 * listeners while missed messages may still be on their way. A push starts a workflow in which one
 * step builds the messages and spreads new names, and another hands them to `waitingMessages` for
 * telling. A lost connection starts the waiting, the workflow after the return online releases it
 * together with the synchronised messages, and a logout drops it. `init` has to run before any of
 * this takes effect.
 */
import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import type { PushedItem } from "../../core/events/inner-event-contents.ts";
import { getCurrentUserID } from "../../core/shared/instance-options.ts";
import { WorkflowManager } from "../../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";
import type { ModifiedC2cMessagePush, NewC2cMessagePush } from "../../protocol/index.ts";
import type { ChatMessage } from "../chat-message.ts";
import { parseServerPushC2CModifyMessage } from "../parsing/modification-notice.ts";
import { createC2cMessage, readRecords } from "./received-message.ts";
import {
  applyModification,
  isRenamed,
  receiveMessages,
  type ReceivedMessages,
  renameOwnMessages,
} from "./received-news.ts";
import { WaitingMessages } from "./waiting-messages.ts";

const { MESSAGE_PUSH, SOCKET_DISCONNECTED, LOGOUT } = InnerEvent;
const { C2C_REALTIME_MESSAGE, C2C_MESSAGE_MODIFIED } = InnerEventSubType;
const { RECEIVE_C2C_NEW_MESSAGE, SYNC_SERVER_INFO_AFTER_RE_ONLINE } = WORKFLOW_NAME;
const { HANDLE_C2C_NEW_MESSAGE, EMIT_C2C_MESSAGE_EVENT, UNREAD_MESSAGE_SYNC } = WORKFLOW_STEP;

/** Takes in the messages that others, or the user's other instances, send one to one. */
export class C2CMessageReceiver {
  /**
   * Shared by both workflows and the event handlers, so that messages held back during one push
   * can be released by a later synchronisation.
   */
  private readonly waitingMessages = new WaitingMessages();

  init(): void {
    const workflows = WorkflowManager.getInstance();
    workflows.registerWorkflowStep(
      RECEIVE_C2C_NEW_MESSAGE,
      HANDLE_C2C_NEW_MESSAGE,
      this.handleNewMessages,
      this,
    );
    // Goes through `waitingMessages` and not straight to the listeners, because messages that
    // arrive after a disconnect may have to wait for the missed ones.
    workflows.registerWorkflowStep(RECEIVE_C2C_NEW_MESSAGE, EMIT_C2C_MESSAGE_EVENT, ({ result }) =>
      this.waitingMessages.tell(result[HANDLE_C2C_NEW_MESSAGE]?.messages),
    );
    // The messages that the synchronisation found are passed along, so the release can deal with
    // them and the waiting ones together.
    workflows.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      EMIT_C2C_MESSAGE_EVENT,
      ({ result }) => this.waitingMessages.release(result[UNREAD_MESSAGE_SYNC]?.messages),
    );

    const { notificationCenter: news } = ChatCore;
    news.subscribeInnerEvent(MESSAGE_PUSH, C2C_REALTIME_MESSAGE, this.handlePush, this);
    news.subscribeInnerEvent(MESSAGE_PUSH, C2C_MESSAGE_MODIFIED, this.handleModifications, this);
    news.subscribeInnerEvent(SOCKET_DISCONNECTED, this.handleDisconnect, this);
    news.subscribeInnerEvent(LOGOUT, this.handleLogout, this);
  }

  /** A new name or picture of the sender goes to all messages that are held of the same sender. */
  updateMessageProfile(message: ChatMessage): void {
    // The user's own name says nothing about the peer, so the peer's messages and the
    // conversation's profile are left alone.
    if (message.flow === "out") {
      renameOwnMessages(message);
      return;
    }

    const { conversationID, nick, avatar } = message;
    if (!conversationID) return;

    ChatCore.user.userProfile.handleSender(message);
    const { messageDataHandler } = ChatCore.message;
    // The latest held message of the peer stands for all of them. Without a difference to it, the
    // list is not rewritten.
    if (isRenamed(messageDataHandler.getLatestMsgSentByPeer(conversationID), message)) {
      messageDataHandler.updateNickAndAvatarOfSentMessage({
        conversationID,
        latestNick: nick,
        latestAvatar: avatar,
        isSentByMe: false,
      });
    }
    const { conversationStore } = ChatCore.appStore;
    // The conversation is compared on its own, since its profile can differ when no message does.
    // With Rob in the profile and no message held, a message from Bob still corrects it.
    const profile = conversationStore.getConversation(conversationID)?.userProfile;
    if (isRenamed(profile, message)) {
      // Copies the other fields of the profile, as the update would otherwise carry nothing but
      // name and picture.
      const userProfile = { ...profile, nick, avatar };
      conversationStore.updateConversation(conversationID, { userProfile });
    }
  }

  private handleDisconnect(): void {
    // Without a login nothing is held back.
    if (ChatCore.store.get("login")?.isLoggedIn) this.waitingMessages.start();
  }

  private handleLogout(): void {
    this.waitingMessages.drop();
  }

  private handlePush(item: PushedItem<typeof C2C_REALTIME_MESSAGE>): void {
    void WorkflowManager.getInstance().executeWorkflow(RECEIVE_C2C_NEW_MESSAGE, item);
  }

  private handleNewMessages({ data }: { data: NewC2cMessagePush }): ReceivedMessages {
    // Names are brought up to date record by record, so within one push a later record has the
    // last word on the name.
    return receiveMessages(data.C2cMsgArray, (record) => {
      const message = createC2cMessage(record);
      this.updateMessageProfile(message);
      return message;
    });
  }

  private handleModifications({ C2cMsgModNotifys: notices }: ModifiedC2cMessagePush): void {
    // A notice that throws is logged and left out, and those behind it still apply.
    readRecords(notices, (notice) => {
      const modification = parseServerPushC2CModifyMessage(notice);
      const { from, to } = modification;
      // A conversation is named after the other party. From bob to me gives C2Cbob, and so does a
      // change of the user's own message from me to bob.
      const peer = to === getCurrentUserID() ? from : to;
      applyModification(`${TYPES.CONV_C2C}${peer}`, modification);
    });
  }
}
