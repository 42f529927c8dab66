import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { isEntitled, type ReceivedSignal, SignalingActionType } from "../protocol/index.ts";

interface WaitingInvitation {
  readonly signal: ReceivedSignal;
  /** The invitation, and what others of the group have answered. */
  readonly signalingList: ChatMessage[];
}

interface EarlyAnswer {
  readonly signal: ReceivedSignal;
  readonly message: ChatMessage;
}

/** Records of ended calls never run out. Nobody wants to hear of more than the newest. */
const MAX_WAITING = 100;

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
    if (!isEntitled(signal, message.from, known?.signal ?? signal)) return;

    const userID = this.core.common.getCurrentUserID();
    const isForUser = inviteeList.includes(userID);
    if (actionType === SignalingActionType.INVITE) {
      // One's own can still be taken back.
      const concernsUser = isForUser || signal.inviter === userID;
      if (concernsUser && !this.hasExpired(signal, message)) this.add(signal, message);
      return;
    }
    if (!known) {
      this.earlyAnswers = [...this.earlyAnswers.slice(1 - MAX_WAITING), { signal, message }];
      return;
    }

    const isOver = !groupID || isForUser || actionType === SignalingActionType.CANCEL_INVITE;
    if (isOver) this.waiting.delete(inviteID);
    else known.signalingList.push(message);
  }

  /** Gives away what is still open, in the order of time. */
  take(): ChatMessage[] {
    const open = [...this.waiting.values()].filter(
      ({ signal, signalingList: [invitation] }) => !this.hasExpired(signal, invitation),
    );
    this.waiting.clear();
    return open
      .flatMap(({ signalingList }) => signalingList)
      .toSorted((one, other) => one.time - other.time);
  }

  private add(signal: ReceivedSignal, message: ChatMessage): void {
    this.waiting.delete(signal.inviteID);
    this.waiting.set(signal.inviteID, { signal, signalingList: [message] });
    const [oldest] = this.waiting.keys();
    if (this.waiting.size > MAX_WAITING) this.waiting.delete(oldest);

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
