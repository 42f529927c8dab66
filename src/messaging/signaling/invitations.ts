import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { EVENT, SignalingEvent } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { SendResult } from "../messages/message-sender.ts";
import type { CustomContent } from "../payloads.ts";
import {
  readCall,
  type ReceivedSignal,
  SignalingActionType,
  type SignalingData,
} from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { OnlineSignalingStore, OpenInvitation } from "./invitation-store.ts";
import type {
  AnswerOptions,
  BuiltSignal,
  InviteOptions,
  SignalingMessageBuilder,
} from "./signal-messages.ts";
import { filterSignalingMessages, parseSignalingData } from "./signaling-data.ts";

type SignalAnswer = ChatResponse<SendResult> & { readonly inviteID: string };

const { INVITATION_TIMEOUT } = SignalingEvent;

const UNKNOWN_INVITATION = 8010;

/** The inviter waits longer, so that the notice of an invitee who is online comes first. */
const INVITER_PATIENCE_SECONDS = 5;
const ANSWER_UNDER_WAY_SECONDS = 1;

/** Many strangers together could use up what the user may send in an hour. The inviters tell it as well. */
const MOST_NOTICES_IN_A_MINUTE = 20;
const MINUTE_MS = 60_000;

/** Invites people to calls, answers invitations, and tells when one has run out. */
export class SignalingApi {
  /** While an answer or a cancel is on its way. */
  private isProcessing = false;
  private isConnected = true;
  /** When this client has told of late that somebody's invitation has run out. */
  private noticeTimes: readonly number[] = [];
  /** In which the user has been, on whichever device. Nobody there waits for the answer to one more invitation. */
  private readonly joinedCallIDs = new Set<string>();

  constructor(
    private readonly core: PluginCore,
    private readonly store: OnlineSignalingStore,
    private readonly builder: SignalingMessageBuilder,
  ) {
    core.notificationCenter.subscribeInnerEvent(core.InnerEvent.LOGOUT, () => {
      this.isProcessing = false;
      this.joinedCallIDs.clear();
    });
    core.notificationCenter.subscribeOuterEvent(EVENT.NET_STATE_CHANGE, ({ data }) => {
      this.isConnected = data.state === TYPES.NET_STATE_CONNECTED;
    });
  }

  async invite(options: InviteOptions): Promise<SignalAnswer> {
    const { userID, timeout = 0 } = options;
    const currentUserID = this.core.common.getCurrentUserID();
    if (userID === currentUserID) {
      const message = `cannot invite yourself, currentUserId:${currentUserID}, inviteeId:${userID}`;
      throw new ChatError({ functionName: "invite", message });
    }

    const signal = this.builder.createInviteSignaling(options);
    const { signaling, signalingData } = signal;
    const { inviteID } = signalingData;
    // After a break of the line, somebody may have accepted before this client hears that the invitation has arrived.
    this.store.saveSignaling(inviteID, { ...signalingData, signaling });
    try {
      const answer = await this.send(signal);
      this.handleJoined(signalingData);
      if (timeout > 0) this.startExpiryTimer(inviteID, timeout + INVITER_PATIENCE_SECONDS);
      return { ...answer, inviteID };
    } catch (error) {
      this.store.removeSignaling(inviteID);
      throw error;
    }
  }

  async accept(options: AnswerOptions): Promise<SignalAnswer> {
    this.checkInvitee("accept", options.inviteID);
    const signal = this.builder.createAcceptSignaling(options);
    return this.settle(signal, () => {
      this.store.updateSignaling(signal.signalingData);
      this.handleJoined(signal.signalingData);
    });
  }

  async reject(options: AnswerOptions): Promise<SignalAnswer> {
    this.checkInvitee("reject", options.inviteID);
    const signal = this.builder.createRejectSignaling(options);
    return this.settle(signal, () => this.store.removeSignaling(options.inviteID));
  }

  async cancel(options: AnswerOptions): Promise<SignalAnswer> {
    const functionName = "cancel";
    const { inviter } = this.findInvitation(functionName, options.inviteID);
    this.checkIdle(functionName);
    const userID = this.core.common.getCurrentUserID();
    if (inviter !== userID) {
      const message = `unmatched inviter:${inviter} and my userID:${userID}`;
      throw new ChatError({ functionName, message });
    }

    const signal = this.builder.createCancelSignaling(options);
    return this.settle(signal, () => this.store.removeSignaling(options.inviteID));
  }

  /** Gives an open invitation another text. */
  async modifyInvitation({
    inviteID,
    data = "",
  }: Pick<AnswerOptions, "inviteID" | "data">): Promise<ChatResponse<{ message: ChatMessage }>> {
    const { signaling, ...invitation } = this.findInvitation("modifyInvitation", inviteID);
    const signalingData: SignalingData = { ...invitation, data };
    const textBefore = (signaling.payload as CustomContent).data;
    (signaling.payload as CustomContent).data = JSON.stringify(signalingData);
    try {
      const answer = await this.core.message.messageAction.modifyMessage(signaling);
      // Somebody may have answered meanwhile.
      const present = this.store.getSignaling(inviteID);
      if (present) this.store.saveSignaling(inviteID, { ...present, data });
      return answer;
    } catch (error) {
      (signaling.payload as CustomContent).data = textBefore;
      throw error;
    }
  }

  /** What a message says of a call; nothing when it is no signal. */
  getSignalingInfo(message: ChatMessage): SignalingData | undefined {
    const [signaling] = filterSignalingMessages([message]);
    const signal = signaling && parseSignalingData(signaling);
    if (!signal) return undefined;

    const { businessID, actionType, data = "" } = signal;
    return {
      ...signal,
      businessID: businessID || 1,
      actionType: actionType || SignalingActionType.INVITE,
      data,
    };
  }

  /** The user has begun this call, or accepted it. */
  handleJoined({ data }: ReceivedSignal): void {
    const callID = readCall(data)?.callId;
    if (callID) this.joinedCallIDs.add(callID);
  }

  startExpiryTimer(inviteID: string, seconds: number): void {
    this.core.taskScheduler.addOnceTask({
      id: `signaling-timeout-${inviteID}`,
      intervalMs: seconds * 1000,
      callback: () => void this.handleInvitationExpiryTimer(inviteID),
    });
  }

  /** Whether the notice gets out or not, the invitation is over here. */
  async handleInvitationExpiryTimer(inviteID: string): Promise<void> {
    const invitation = this.store.getSignaling(inviteID);
    if (!invitation) return;
    if (this.isProcessing) {
      // It may be the answer to this one.
      this.startExpiryTimer(inviteID, ANSWER_UNDER_WAY_SECONDS);
      return;
    }

    const userID = this.core.common.getCurrentUserID();
    const isInviter = invitation.inviter === userID;
    // Whoever has accepted has nothing to say of those who haven't answered.
    if (!isInviter && !invitation.inviteeList.includes(userID)) return;

    const signal = this.builder.createTimeoutSignaling({ inviteID, isInviter });
    const { groupID, inviter, inviteeList, data } = signal.signalingData;
    if (isInviter) this.store.removeSignaling(inviteID);
    else this.store.updateSignaling(signal.signalingData);

    // The notice of an invitee who has no network would come after that of the inviter.
    const isAwaited = !this.joinedCallIDs.has(readCall(invitation.data)?.callId ?? "");
    const isHeard = isInviter || (this.isConnected && isAwaited && this.countNotice());
    const message = isHeard ? await this.sendNotice(signal) : undefined;
    this.core.notificationCenter.emitOuterEvent(INVITATION_TIMEOUT, {
      name: INVITATION_TIMEOUT,
      data: { inviteID, inviter, groupID, data, inviteeList, isSelfTimeout: true, message },
    });
  }

  /** Answers whether there may be another one. */
  private countNotice(): boolean {
    const now = Date.now();
    const recent = this.noticeTimes.filter((time) => now - time < MINUTE_MS);
    const isAllowed = recent.length < MOST_NOTICES_IN_A_MINUTE;
    this.noticeTimes = isAllowed ? [...recent, now] : recent;
    return isAllowed;
  }

  /** Answers the message once it is sent. */
  private async sendNotice(signal: BuiltSignal): Promise<ChatMessage | undefined> {
    try {
      return (await this.send(signal)).data.message;
    } catch (error) {
      const { inviteID } = signal.signalingData;
      const text = `Nobody hears that invitation ${inviteID} has run out: ${safeStringify(error)}`;
      this.core.ssoLog.warn("sendTimeoutNotice", text);
      return undefined;
    }
  }

  private async settle(signal: BuiltSignal, handleSent: () => void): Promise<SignalAnswer> {
    this.isProcessing = true;
    try {
      const answer = await this.send(signal);
      handleSent();
      return { ...answer, inviteID: signal.signalingData.inviteID };
    } finally {
      this.isProcessing = false;
    }
  }

  private send({ signaling, signalingExtensionOptions }: BuiltSignal) {
    return this.core.message.messageSender.sendMessage(signaling, signalingExtensionOptions);
  }

  private checkInvitee(functionName: string, inviteID: string): void {
    const { inviteeList } = this.findInvitation(functionName, inviteID);
    this.checkIdle(functionName);
    const userID = this.core.common.getCurrentUserID();
    if (inviteeList.includes(userID)) return;

    const message = `userID:${userID} not in inviteeList. inviteID:${inviteID}`;
    throw new ChatError({ functionName, message });
  }

  private findInvitation(functionName: string, inviteID: string): OpenInvitation {
    const invitation = this.store.getSignaling(inviteID);
    if (invitation) return invitation;

    throw new ChatError({ functionName, code: UNKNOWN_INVITATION });
  }

  private checkIdle(functionName: string): void {
    if (!this.isProcessing) return;

    throw new ChatError({ functionName, message: "processing other signaling operations" });
  }
}
