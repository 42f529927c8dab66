import type { CallCommand, CallContent } from "#messaging";

import { CallEngineErrorCode } from "../errors/error-codes.ts";
import { type CallFailure, toFailure } from "./call-failure.ts";
import { longestWaits } from "./call-rules.ts";
import type { ChatPort, Signal } from "./chat-port.ts";
import type { LeftCalls } from "./left-calls.ts";
import type { Room } from "./media-port.ts";
import type { OfflinePushInfo } from "./operations.ts";
import { QEPCallType } from "./values.ts";
import { withinTime } from "./waiting.ts";

export interface CallDetails extends Room {
  readonly callId: string;
  /** Who began it. */
  readonly starter: string;
  /** Empty without a chat group. */
  readonly groupID: string;
}

export interface InvitationOptions {
  /** In seconds. */
  readonly timeout: number;
  readonly offlinePushInfo?: OfflinePushInfo;
  readonly userData: string;
}

export interface SignalHost {
  readonly chat: ChatPort;
  readonly userID: string;
  readonly leftCalls: LeftCalls;
  /** A message that the chat shows as a line of the call. */
  tellMessage(message: object): void;
  log(message: string): void;
}

export interface Goodbye {
  /** In seconds. */
  readonly duration: number;
  /** Whether nobody stays in the call. */
  readonly isLast: boolean;
  /** Who hasn't answered yet. */
  readonly ringing: readonly string[];
}

const { NO_NETWORK, ERROR_INVALID_INVITE_ID, ERROR_SIGNALING_SEND_FAIL } = CallEngineErrorCode;

/** Who has invited whom. */
type KnownInvitation = Pick<Signal, "inviter" | "inviteeList">;

/** What one call has said to others, and what they may still hear of it. */
export class CallSignals {
  /** The IDs of the invitations to the call that this user has sent or got, as long as they aren't taken back. */
  private readonly invitations = new Set<string>();
  /** All that this user has heard of, by their IDs. */
  private readonly known = new Map<string, KnownInvitation>();
  /** With whom this user shares an invitation where there is no chat group, and which. */
  private readonly partners = new Map<string, string>();
  /** By inviters: each gets one, however often he asks. */
  private readonly acceptances = new Map<string, Promise<void>>();
  /** While it is on its way. */
  private acceptance: Promise<void> | undefined;
  /** What the service takes from now on is taken back. */
  private isClosed = false;
  private isHidden = false;

  constructor(
    private readonly host: SignalHost,
    public details: CallDetails,
  ) {}

  get hasInvitations(): boolean {
    return this.invitations.size > 0;
  }

  findKnown(inviteID: string): KnownInvitation | undefined {
    return this.known.get(inviteID);
  }

  addKnown(inviteID: string, invitation: KnownInvitation): void {
    this.known.set(inviteID, invitation);
  }

  /** This user is invited. */
  add(invitation: Signal): void {
    const { inviteID, inviter } = invitation;
    this.addKnown(inviteID, invitation);
    this.invitations.add(inviteID);
    if (!this.details.groupID) this.partners.set(inviter, inviteID);
  }

  remove(inviteID: string): void {
    this.invitations.delete(inviteID);
  }

  /** Somebody who has gone needs no goodbye. */
  forget(userID: string): void {
    this.partners.delete(userID);
  }

  close(): void {
    this.isClosed = true;
  }

  /** Ends once the service has taken the invitation. */
  async invite(
    inviteeList: readonly string[],
    { members, present }: Pick<CallContent, "members" | "present">,
    { timeout, offlinePushInfo, userData }: InvitationOptions,
  ): Promise<void> {
    const { groupID } = this.details;
    const leftCall = groupID ? undefined : this.host.leftCalls.find(inviteeList[0]);
    const content = { ...this.describe(), members, present, timeout, userData, leftCall };
    let isWanted = true;
    const send = async () => {
      const invitation = { inviteeList, groupID, content, offlinePushInfo };
      const { inviteID, message } = await this.host.chat.invite(invitation);
      this.host.tellMessage(message);
      this.addKnown(inviteID, { inviter: this.host.userID, inviteeList });
      this.invitations.add(inviteID);
      if (!groupID) this.partners.set(inviteeList[0], inviteID);
      if (this.isClosed || !isWanted) await this.withdrawOne(inviteID);
    };
    try {
      await withinTime(send(), longestWaits.service, NO_NETWORK);
    } catch (error) {
      isWanted = false;
      throw toFailure(error, ERROR_SIGNALING_SEND_FAIL);
    }
  }

  /** Where several have invited this user to the call, one acceptance that arrives is enough. */
  async accept(): Promise<void> {
    const acceptances = [...this.invitations].map((inviteID) => this.acceptOne(inviteID));
    this.acceptance = Promise.any(acceptances);
    try {
      await withinTime(this.acceptance, longestWaits.service, NO_NETWORK);
      this.acceptance = undefined;
    } catch (error) {
      const reason: unknown = error instanceof AggregateError ? error.errors[0] : error;
      throw toFailure(reason, ERROR_SIGNALING_SEND_FAIL);
    }
  }

  acceptOne(inviteID: string): Promise<void> {
    const { inviter } = this.known.get(inviteID)!;
    const acceptance = this.acceptances.get(inviter) ?? this.sendAcceptance(inviteID);
    this.acceptances.set(inviter, acceptance);
    return acceptance;
  }

  reject(reason: Pick<CallContent, "isPageInsecure">): void {
    const content = { ...this.describe(), ...reason };
    for (const inviteID of this.invitations) {
      const rejection = this.host.chat.answer("reject", inviteID, content);
      rejection.then(
        (message) => this.host.tellMessage(message),
        (error: unknown) => this.host.log(`Invitation ${inviteID} wasn't rejected: ${error}`),
      );
    }
  }

  /** Also what the service takes later. Hidden, the chat tells nothing of it. */
  withdraw({ isHidden = false } = {}): void {
    this.isClosed = true;
    this.isHidden = isHidden;
    for (const inviteID of this.invitations) void this.withdrawOne(inviteID);
  }

  async switchTo(mediaType: CallDetails["mediaType"]): Promise<void> {
    const command = mediaType === QEPCallType.AUDIO_CALL ? "switchToAudio" : "switchToVideo";
    const content = { ...this.describe(command), mediaType };
    const { groupID } = this.details;
    if (groupID) return this.sendRecord([], content);

    await Promise.all(
      [...this.partners.keys()].map((userID) => this.sendRecord([userID], content)),
    );
  }

  /**
   * The call's last line in the chat, which ends the call of whoever gets it. In a chat group only the last one out
   * writes it; among several without one it tells that this user is gone. Whoever has no connection leaves it to those
   * who stay, unless they are about to hear that this user comes.
   */
  async sayGoodbye({ duration, isLast, ringing }: Goodbye): Promise<void> {
    if (!this.host.chat.isConnected && !this.acceptance) return;

    try {
      // The others must hear of the acceptance first.
      if (this.acceptance) await this.acceptance;
      const content = { ...this.describe("hangup"), duration };
      if (this.details.groupID) {
        if (isLast) await this.sendRecord([], content);
        return;
      }

      const goodbyes = [...this.partners].map(([userID, inviteID]) =>
        isLast && ringing.includes(userID)
          ? this.withdrawOne(inviteID)
          : this.sendRecord([userID], content),
      );
      await Promise.all(goodbyes);
    } catch (error) {
      this.host.log(`Nobody hears that call ${this.details.callId} is over: ${String(error)}`);
    }
  }

  private async sendAcceptance(inviteID: string): Promise<void> {
    this.host.tellMessage(await this.host.chat.answer("accept", inviteID, this.describe()));
  }

  private async withdrawOne(inviteID: string): Promise<void> {
    this.invitations.delete(inviteID);
    const { isHidden } = this;
    try {
      const content = { ...this.describe(), isHidden };
      const message = await this.host.chat.answer("cancel", inviteID, content);
      if (!isHidden) this.host.tellMessage(message);
    } catch (error) {
      this.host.log(`Invitation ${inviteID} wasn't withdrawn: ${String(error)}`);
      const hasSomebodyAccepted = (error as CallFailure).code === ERROR_INVALID_INVITE_ID;
      if (hasSomebodyAccepted && !isHidden) await this.endAccepted(inviteID);
    }
  }

  private async endAccepted(inviteID: string): Promise<void> {
    const invitees = [...this.partners].filter(([, id]) => id === inviteID).map(([id]) => id);
    try {
      await this.sendRecord(invitees, { ...this.describe("hangup"), duration: 0 });
    } catch (error) {
      this.host.log(`Nobody hears that call ${this.details.callId} is over: ${String(error)}`);
    }
  }

  private async sendRecord(inviteeList: readonly string[], content: CallContent): Promise<void> {
    const { groupID } = this.details;
    const { message } = await this.host.chat.invite({ inviteeList, groupID, content });
    this.host.tellMessage(message);
  }

  private describe(command: CallCommand = this.invitingCommand): CallContent {
    const { callId, roomId, strRoomId, mediaType, starter } = this.details;
    return { command, callId, roomId, strRoomId, mediaType, starter };
  }

  private get invitingCommand(): CallCommand {
    return this.details.mediaType === QEPCallType.AUDIO_CALL ? "audioCall" : "videoCall";
  }
}
