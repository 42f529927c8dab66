import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { isEntitled, type ReceivedSignal, SignalingActionType } from "../protocol/index.ts";
import { isOneTooMany } from "./invitation-store.ts";

interface WaitingInvitation extends ReceivedSignal {
  /** The invitation, and what others of the group have answered. */
  readonly signalingList: ChatMessage[];
}

interface EarlyAnswer {
  readonly signal: ReceivedSignal;
  readonly message: ChatMessage;
}

/** Records of ended calls never run out. Nobody wants to hear of more than the newest. */
const MAX_WAITING_RECORDS = 100;
const MAX_EARLY_ANSWERS = 100;

/** Keeps the invitations that came while the user was away or nobody listened, as long as they are open. */
export class SignalingOfflineRecovery {
  private readonly waiting = new Map<string, WaitingInvitation>();
  /** While a page logs in, the end of a call may come before the missed invitation to it. */
  private earlyAnswers: readonly EarlyAnswer[] = [];

  constructor(private readonly core: PluginCore) {
    core.notificationCenter.subscribeInnerEvent(core.InnerEvent.LOGOUT, () => {
      this.waiting.clear();
      this.earlyAnswers = [];
    });
  }

  keep(signal: ReceivedSignal, message: ChatMessage): void {
    const { inviteID, groupID, actionType, inviteeList } = signal;
    const known = this.waiting.get(inviteID);
    if (!isEntitled(signal, message.from, known ?? signal)) return;
    if (known && known.groupID !== groupID) return;

    const userID = this.core.common.getCurrentUserID();
    const isForUser = inviteeList.includes(userID);
    if (actionType === SignalingActionType.INVITE) {
      // One's own can still be taken back.
      const concernsUser = isForUser || signal.inviter === userID;
      if (concernsUser && !this.hasExpired(signal, message)) this.add(signal, message);
      return;
    }
    if (!known) {
      this.earlyAnswers = [...this.earlyAnswers.slice(1 - MAX_EARLY_ANSWERS), { signal, message }];
      return;
    }

    const isOver = !groupID || isForUser || actionType === SignalingActionType.CANCEL_INVITE;
    if (isOver) this.waiting.delete(inviteID);
    else known.signalingList.push(message);
  }

  /** Gives away what is still open, in the order of time. */
  take(): ChatMessage[] {
    const open = [...this.waiting.values()].filter(
      (invitation) => !this.hasExpired(invitation, invitation.signalingList[0]),
    );
    this.waiting.clear();
    return open
      .flatMap(({ signalingList }) => signalingList)
      .toSorted((one, other) => one.time - other.time);
  }

  private add(signal: ReceivedSignal, message: ChatMessage): void {
    this.waiting.delete(signal.inviteID);
    // Where nobody listens for long, calls that have run out keep no new one from ringing.
    for (const one of this.waiting.values()) {
      if (this.hasExpired(one, one.signalingList[0])) this.waiting.delete(one.inviteID);
    }
    const waiting = [...this.waiting.values()];
    if (isOneTooMany(signal, this.core.common.getCurrentUserID(), waiting)) return;

    this.waiting.set(signal.inviteID, { ...signal, signalingList: [message] });
    const records = waiting.filter(({ timeout }) => timeout === 0);
    if (records.length >= MAX_WAITING_RECORDS) this.waiting.delete(records[0].inviteID);

    const isAnswer = (early: EarlyAnswer) => early.signal.inviteID === signal.inviteID;
    for (const early of this.earlyAnswers.filter(isAnswer)) this.keep(early.signal, early.message);
  }

  private hasExpired({ timeout }: ReceivedSignal, message: ChatMessage): boolean {
    return timeout > 0 && ageOf(message, this.core) > timeout;
  }
}

/** How long ago a message was sent, in seconds. The device's clock may be wrong. */
export function ageOf({ time }: ChatMessage, { timeManager }: PluginCore): number {
  return timeManager.getServerTimeMs() / 1000 - time;
}
