import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { ReceivedSignal, SignalingData } from "../protocol/index.ts";

/** An invitation that is still open. Its list names those who haven't answered yet. */
export interface OpenInvitation extends SignalingData {
  /** The message that has carried it. */
  readonly signaling: ChatMessage;
}

/** This client tells of each that runs out, in its user's name. */
const MOST_FROM_ONE_INVITER = 10;

/** Whether somebody invites the user without end. All others are still heard. */
export function isOneTooMany(
  { inviter, timeout }: ReceivedSignal,
  userID: string,
  open: readonly ReceivedSignal[],
): boolean {
  const awaited = open.filter(
    (one) => one.timeout > 0 && one.inviter === inviter && one.inviteeList.includes(userID),
  );
  return timeout > 0 && awaited.length >= MOST_FROM_ONE_INVITER;
}

/** The invitations that this client has sent or got, as long as they are open. */
export class OnlineSignalingStore {
  private readonly invitations = new Map<string, OpenInvitation>();

  constructor({ notificationCenter, InnerEvent }: PluginCore) {
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, () => this.invitations.clear());
  }

  hasSignaling(inviteID: string): boolean {
    return this.invitations.has(inviteID);
  }

  getSignaling(inviteID: string): OpenInvitation | undefined {
    return this.invitations.get(inviteID);
  }

  get openInvitations(): readonly OpenInvitation[] {
    return [...this.invitations.values()];
  }

  saveSignaling(inviteID: string, invitation: OpenInvitation): void {
    this.invitations.set(inviteID, invitation);
  }

  removeSignaling(inviteID: string): void {
    this.invitations.delete(inviteID);
  }

  /** Takes off those who have answered, or haven't in time. Nobody left: the invitation is settled. */
  updateSignaling({
    inviteID,
    groupID,
    inviteeList,
  }: Pick<SignalingData, "inviteID" | "groupID" | "inviteeList">): void {
    const invitation = this.invitations.get(inviteID);
    if (!invitation) return;

    const open = invitation.inviteeList.filter((userID) => !inviteeList.includes(userID));
    if (groupID && open.length > 0) {
      this.invitations.set(inviteID, { ...invitation, inviteeList: open });
    } else this.invitations.delete(inviteID);
  }
}
