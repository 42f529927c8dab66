import { RecentKeys } from "#common";

import type {
  EventContents,
  EventData,
  EventListenerOf,
  EventName,
} from "../core/events/event-contents.ts";
import { EVENT, SignalingEvent } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { UnreadSyncResult } from "../messages/receiving/unread-sync.ts";
import {
  isEntitled,
  isInvitation,
  readCall,
  type ReceivedSignal,
  SignalingActionType,
} from "../protocol/index.ts";
import {
  isOneTooMany,
  type OnlineSignalingStore,
  type OpenInvitation,
} from "./invitation-store.ts";
import type { SignalingApi } from "./invitations.ts";
import { ageOf, SignalingOfflineRecovery } from "./offline-recovery.ts";
import { filterSignalingMessages, parseSignalingData } from "./signaling-data.ts";

const {
  NEW_INVITATION_RECEIVED,
  INVITATION_CANCELLED,
  INVITEE_ACCEPTED,
  INVITEE_REJECTED,
  INVITATION_TIMEOUT,
  INVITATION_MODIFIED,
  GROUP_LOST,
} = SignalingEvent;
const { INVITE, CANCEL_INVITE, ACCEPT_INVITE, REJECT_INVITE, INVITE_TIMEOUT } = SignalingActionType;

/** After a lost connection a message may come both as a missed one and as a new one. */
const REMEMBERED_SIGNALS = 1000;

/** Several devices of one user notice at different moments that nobody has answered: the first tells the others. */
const LONGEST_HESITATION_SECONDS = 2;

/** So long nobody rings who may be blocked. */
const LONGEST_BLACKLIST_LOADING_MS = 3000;

/** Finds the signals among the received messages and tells the application of them. */
export class SignalingReceiver {
  private hasListener = false;
  private readonly heard = new RecentKeys(REMEMBERED_SIGNALS);
  private readonly offlineRecovery: SignalingOfflineRecovery;
  /** Of the user, as they were last listed. */
  private groupIDs: ReadonlySet<string> = new Set();
  /** Whom the user has blocked. Missing until the service has told it. */
  private blocked: ReadonlySet<string> | undefined;
  private isBlacklistAwaited = false;
  /** The service's time, in seconds, when the connection was last there again. What is older was missed. */
  private backSince = 0;

  constructor(
    private readonly core: PluginCore,
    private readonly store: OnlineSignalingStore,
    private readonly invitations: SignalingApi,
  ) {
    this.offlineRecovery = new SignalingOfflineRecovery(core);

    const { helper, notificationCenter } = core;
    notificationCenter.subscribeOuterEvent(EVENT.MESSAGE_RECEIVED, this.handleReceived, this);
    notificationCenter.subscribeOuterEvent(EVENT.MESSAGE_MODIFIED, this.handleModified, this);
    notificationCenter.subscribeOuterEvent(EVENT.GROUP_LIST_UPDATED, this.handleGroupList, this);
    notificationCenter.subscribeOuterEvent(EVENT.BLACKLIST_UPDATED, this.handleBlacklist, this);
    notificationCenter.subscribeInnerEvent(core.InnerEvent.RECONNECTED, () => {
      this.backSince = core.timeManager.getServerTimeSeconds();
    });
    notificationCenter.subscribeInnerEvent(core.InnerEvent.LOGOUT, () => {
      // The next list may come in parts.
      this.groupIDs = new Set();
      this.blocked = undefined;
      this.isBlacklistAwaited = false;
    });
    for (const workflow of [
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
    ]) {
      const step = WORKFLOW_STEP.SIGNALING_MESSAGE_RECOVER;
      helper.registerWorkflowStep(workflow, step, this.handleMissed, this);
    }
  }

  /** Signals are told only while somebody listens for invitations through this. Open ones wait for the first. */
  addSignalingListener<Name extends EventName>(
    name: Name,
    handler: EventListenerOf<Name>,
    context?: unknown,
  ): void {
    this.core.notificationCenter.subscribeOuterEvent(name, handler, context);
    if (name !== NEW_INVITATION_RECEIVED) return;

    this.hasListener = true;
    this.handleWaiting();
  }

  removeSignalingListener<Name extends EventName>(
    name: Name,
    handler: EventListenerOf<Name>,
    context?: unknown,
  ): void {
    const { notificationCenter } = this.core;
    notificationCenter.unSubscribeOuterEvent(name, handler, context);
    const isAnybodyLeft = notificationCenter
      .getOuterEventEmitter()
      .hasListeners(NEW_INVITATION_RECEIVED);
    this.hasListener &&= isAnybodyLeft;
  }

  private get isListening(): boolean {
    const hasBlacklist = "getBlacklist" in this.core.apiMap;
    return this.hasListener && (this.blocked !== undefined || !hasBlacklist);
  }

  private handleReceived({ data: messages }: { data: readonly ChatMessage[] }): void {
    const signals = this.takeUnheard(messages);
    // What comes by itself is new, also when the device's clock says otherwise.
    const isNew = signals.length === 1 && signals[0].time >= this.backSince;
    if (this.isListening && isNew) return this.handleActionSignaling(signals);

    // Several come together when the connection was lost meanwhile.
    this.keep(signals);
    this.handleWaiting();
  }

  /** Of calls that have come and gone meanwhile nobody needs to hear. */
  private handleMissed({ result }: { result?: UnreadSyncResult }): void {
    const { messageDataHandler } = this.core.message;
    const missed = [...(result?.unreadMessageMap.values() ?? [])].filter(
      (message) => !messageDataHandler.isMessageSentByCurrentInstance(message),
    );
    this.keep(this.takeUnheard(missed));
    this.handleWaiting();
  }

  private handleWaiting(): void {
    if (this.isListening) this.handleActionSignaling(this.offlineRecovery.take());
    else if (this.hasListener && !this.isBlacklistAwaited) {
      this.isBlacklistAwaited = true;
      this.core.taskScheduler.addOnceTask({
        id: "signaling-blacklist",
        intervalMs: LONGEST_BLACKLIST_LOADING_MS,
        callback: () => {
          if (!this.blocked) this.handleBlacklist({ data: [] });
        },
      });
    }
  }

  /** Only the message that has brought an invitation can change its text, and the sender alone changes that. */
  private handleModified({ data: messages }: { data: readonly ChatMessage[] }): void {
    if (!this.isListening) return;

    for (const signaling of filterSignalingMessages(messages)) {
      const signal = parseSignalingData(signaling);
      const invitation = this.store.getSignaling(signal?.inviteID ?? "");
      const isSame =
        invitation?.signaling.ID === signaling.ID && invitation.inviter === signal?.inviter;
      if (!signal || !isSame) continue;

      const { inviteID, data } = signal;
      this.store.saveSignaling(inviteID, { ...invitation, data: data ?? "", signaling });
      this.tell(INVITATION_MODIFIED, { inviteID, data });
    }
  }

  /** Nobody can say anything more of a call in a group that is gone, or that the user has left. */
  private handleGroupList({ data: groups }: { data: readonly { groupID: string }[] }): void {
    const groupIDs = new Set(groups.map(({ groupID }) => groupID));
    const lostIDs = new Set([...this.groupIDs].filter((groupID) => !groupIDs.has(groupID)));
    this.groupIDs = groupIDs;
    for (const invitation of this.store.openInvitations) {
      if (lostIDs.has(invitation.groupID)) this.withdraw(invitation);
    }
    for (const groupID of lostIDs) this.tell(GROUP_LOST, { groupID });
  }

  /** Who is blocked while he rings does so no longer. */
  private handleBlacklist({ data: userIDs }: { data: readonly string[] }): void {
    const userID = this.core.common.getCurrentUserID();
    this.blocked = new Set(userIDs);
    for (const invitation of this.store.openInvitations) {
      const { inviter, inviteeList } = invitation;
      if (this.blocked.has(inviter) && inviteeList.includes(userID)) this.withdraw(invitation);
    }
    this.handleWaiting();
  }

  private withdraw({ inviteID, inviter, groupID, data }: OpenInvitation): void {
    this.store.removeSignaling(inviteID);
    this.tell(INVITATION_CANCELLED, { inviteID, inviter, groupID, data });
  }

  private takeUnheard(messages: readonly ChatMessage[]): ChatMessage[] {
    return filterSignalingMessages(messages).filter(({ ID }) => this.heard.add(ID));
  }

  /** What concerns an invitation that the application knows of is told at once. */
  private keep(messages: readonly ChatMessage[]): void {
    for (const message of messages) {
      const signal = parseSignalingData(message);
      if (!signal) continue;

      if (this.store.hasSignaling(signal.inviteID)) this.handleSignal(signal, message);
      else this.offlineRecovery.keep(signal, message);
    }
  }

  private handleActionSignaling(messages: readonly ChatMessage[]): void {
    for (const message of messages) {
      const signal = parseSignalingData(message);
      if (signal) this.handleSignal(signal, message);
    }
  }

  private handleSignal(signal: ReceivedSignal, message: ChatMessage): void {
    this.core.ssoLog.debug("handleSignal", safeStringify(signal));
    if (signal.actionType === INVITE) {
      if (isEntitled(signal, message.from, signal)) this.handleInvitation(signal, message);
      return;
    }

    const invitation = this.store.getSignaling(signal.inviteID);
    if (!invitation) {
      this.offlineRecovery.keep(signal, message);
      return;
    }
    const { inviteID, groupID, data = "", inviteeList } = signal;
    // What is said in another chat doesn't count.
    if (!isEntitled(signal, message.from, invitation) || groupID !== invitation.groupID) return;

    const news = { inviteID, inviter: invitation.inviter, groupID, data };
    this.store.updateSignaling(signal);
    switch (signal.actionType) {
      case CANCEL_INVITE:
        this.store.removeSignaling(inviteID);
        this.tell(INVITATION_CANCELLED, news);
        break;
      case ACCEPT_INVITE:
        if (message.from === this.core.common.getCurrentUserID()) {
          this.invitations.handleJoined(signal);
        }
        this.tell(INVITEE_ACCEPTED, { ...news, invitee: inviteeList[0] });
        break;
      case REJECT_INVITE:
        this.tell(INVITEE_REJECTED, { ...news, invitee: inviteeList[0] });
        break;
      case INVITE_TIMEOUT:
        this.tell(INVITATION_TIMEOUT, { ...news, inviteeList, isSelfTimeout: false });
    }
  }

  private handleInvitation(signal: ReceivedSignal, signaling: ChatMessage): void {
    const { inviteID, inviter, groupID, data = "", inviteeList } = signal;
    const userID = this.core.common.getCurrentUserID();
    if (groupID && !inviteeList.includes(userID)) return;
    // In a call that runs he is heard.
    if (this.blocked?.has(inviter) && !isAboutRunningCall(signal)) return;

    const known = this.store.getSignaling(inviteID);
    // Anybody in a group can read the IDs of others' invitations.
    if (known && (known.inviter !== inviter || known.groupID !== groupID)) return;
    if (!known) {
      if (isOneTooMany(signal, userID, this.store.openInvitations)) return;
      this.store.saveSignaling(inviteID, { ...signal, data, signaling });
    }
    const seconds = this.remainingTime(signal, signaling);
    // What the user has sent from another device runs out there.
    if (seconds > 0 && inviter !== userID) {
      const hesitation = Math.random() * LONGEST_HESITATION_SECONDS;
      this.invitations.startExpiryTimer(inviteID, seconds + hesitation);
    }
    this.tell(NEW_INVITATION_RECEIVED, { inviteID, inviter, groupID, data, inviteeList });
  }

  /** The whole time when the message seems older than that: the clocks may differ. */
  private remainingTime({ timeout }: ReceivedSignal, message: ChatMessage): number {
    const age = ageOf(message, this.core);
    return age > 0 && timeout > age ? timeout - age : timeout;
  }

  private tell<Name extends keyof SignalingNews>(name: Name, data: SignalingNews[Name]): void {
    this.core.notificationCenter.emitOuterEvent(name, { name, data } as EventContents[Name]);
  }
}

function isAboutRunningCall({ data }: ReceivedSignal): boolean {
  return !isInvitation(readCall(data));
}

type SignalingNews = Pick<EventData, (typeof SignalingEvent)[keyof typeof SignalingEvent]>;
