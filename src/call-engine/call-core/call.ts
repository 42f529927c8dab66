import { MAX_ROOM_MEMBERS } from "#media-cloud";
import { isInvitation } from "#messaging";

import { CallEngineErrorCode } from "../errors/error-codes.ts";
import { CallFailure, toFailure } from "./call-failure.ts";
import {
  DEFAULT_TIMEOUT_SECONDS,
  LONGEST_RINGING_SECONDS,
  longestWaits,
  patienceBeyondTimeout,
} from "./call-rules.ts";
import {
  type CallDetails,
  CallSignals,
  type InvitationOptions,
  type SignalHost,
} from "./call-signals.ts";
import type { Signal } from "./chat-port.ts";
import type { CallEventContents, CoreEventName, EndReason, ReceivedCall } from "./events.ts";
import type { MediaPort } from "./media-port.ts";
import { People, type Whereabouts } from "./people.ts";
import { type CallMediaType, QEPCallType } from "./values.ts";
import { after } from "./waiting.ts";

/** What a call needs of the core that holds it. */
export interface CallHost extends SignalHost {
  readonly media: MediaPort;
  tell<Name extends CoreEventName>(event: Name, contents: CallEventContents[Name]): void;
  /** Answers how many others stay in the room, if the service says so soon. */
  handleEnd(call: Call): Promise<number | undefined>;
}

/** What an operation answers that has brought the user into a call. */
export interface CallAnswer {
  readonly callId: string;
  readonly roomID: number;
  readonly strRoomID: string;
}

/**
 * - inviting: until the service has taken the invitation
 * - dialing: until somebody accepts
 * - ringing: until this user answers
 * - joining: until this user is in the room; a caller waits there for the first other one
 */
type CallState = "inviting" | "dialing" | "ringing" | "joining" | "connected";

const { NO_NETWORK, ERROR_REQUEST_REFUSED, ERROR_INVALID_INVITE_ID } = CallEngineErrorCode;

/** The user is still in the call. */
const REASONS_ON_OTHER_DEVICES: readonly EndReason[] = ["handledElsewhere", "removed"];

const REASONS_TO_LEAVE = {
  inviting: "cancelled",
  dialing: "cancelled",
  ringing: "rejected",
  joining: "hangup",
  connected: "hangup",
} as const satisfies Record<CallState, EndReason>;

/** One call, from its first signal to its end. */
export class Call {
  isOver = false;
  /** Settles once the others have been told that this user has hung up. */
  goodbye: Promise<void> = Promise.resolve();

  private readonly people = new People((userID, whereabouts) =>
    this.handleLate(userID, whereabouts),
  );
  private signals: CallSignals;
  private received: ReceivedCall | undefined;
  /** Whom the screens show as being there. */
  private readonly shown = new Set<string>();
  /** What a callee learns before the connection: the call screens would take it for the end. */
  private notes: (() => void)[] = [];
  private isInRoom = false;
  /** In milliseconds, and 0 until then. */
  private connectedAt = 0;
  private aloneSince = 0;
  private mediaLostAt = 0;
  private mediaBackAt = 0;
  /** How many others were in the room when this user left it, if the service has said so. */
  private othersLeft: Promise<number | undefined> = Promise.resolve(undefined);
  private end!: (failure: CallFailure) => void;
  private readonly ended = new Promise<never>((_, reject) => (this.end = reject));

  constructor(
    private readonly host: CallHost,
    details: CallDetails,
    public state: CallState,
    private role: "caller" | "callee",
    /** In a chat group, or with more than two people. */
    readonly isGroup: boolean,
  ) {
    this.signals = new CallSignals(host, details);
    this.ended.catch(() => {});
  }

  get callId(): string {
    return this.signals.details.callId;
  }

  get answer(): CallAnswer {
    const { callId, roomId, strRoomId } = this.signals.details;
    return { callId, roomID: roomId, strRoomID: strRoomId };
  }

  /** Fails as soon as the call is over, so that nothing goes on for it. */
  async whileRunning<Result>(work: Promise<Result>): Promise<Result> {
    const result = await Promise.race([work, this.ended]);
    if (this.isOver) throw new CallFailure(ERROR_REQUEST_REFUSED);
    return result;
  }

  /** Calls people. Ends once the service has taken the invitation. */
  async place(userIDs: readonly string[], options: InvitationOptions): Promise<CallAnswer> {
    const { signals } = this;
    try {
      await this.invite(userIDs, options);
    } catch (error) {
      if (this.isOver) throw error;
      const hasJoinedTheirs = this.signals !== signals;
      if (hasJoinedTheirs) return this.answer;

      const failure = error as CallFailure;
      if (failure.code !== NO_NETWORK) this.tellFailure(failure);
      this.finish("refused");
      throw failure;
    }
    if (this.state === "inviting") this.state = "dialing";
    return this.answer;
  }

  async inviteMore(userIDs: readonly string[], options: InvitationOptions): Promise<void> {
    const newcomers = userIDs.filter((userID) => !this.people.find(userID));
    if (newcomers.length > 0) await this.invite(newcomers, options);
  }

  /** Somebody has invited this user. */
  ring(signal: Signal): void {
    const { inviter, content } = signal;
    const { userID: ownID } = this.host;
    const { present = [], userData = "" } = content!;
    const timeout = Math.min(content!.timeout ?? DEFAULT_TIMEOUT_SECONDS, LONGEST_RINGING_SECONDS);
    const callees = findCallees(signal).filter(
      (userID, place) => userID === ownID || place < MAX_ROOM_MEMBERS - 2,
    );
    this.signals.add(signal);
    this.people.expect(inviter);
    for (const userID of callees) if (userID !== ownID) this.people.invite(userID, timeout);
    for (const userID of present) {
      if (this.people.find(userID)) this.people.expect(userID, { isInRoom: true });
    }

    const { callId, mediaType, groupID, roomId, strRoomId } = this.signals.details;
    this.received = {
      callId,
      callerId: inviter,
      callMediaType: mediaType,
      inviteData: { callType: mediaType },
      calleeIdList: callees,
      chatGroupID: groupID,
      roomID: roomId,
      strRoomID: strRoomId,
      userData,
    };
    this.tellRinging();
    after(timeout * 1000 + patienceBeyondTimeout.callee, () => {
      if (this.state === "ringing") this.finish("noAnswer");
    });
  }

  tellRinging(): void {
    if (this.received && this.state === "ringing" && !this.isOver) {
      this.host.tell("ON_CALL_RECEIVED", this.received);
    }
  }

  /** Ends once this user is in the room. */
  async accept(): Promise<CallAnswer> {
    await this.acceptInvitations();
    await this.enterRoom();
    return this.answer;
  }

  /** This user calls the one who is ringing. */
  async acceptAsCaller(mediaType: CallMediaType): Promise<CallAnswer> {
    this.role = "caller";
    this.widenTo(mediaType, mediaType);
    await this.acceptInvitations();
    this.runAlone(this.enterRoom());
    return this.answer;
  }

  /** Whether it is this person alone who is ringing. */
  isRungBy(userIDs: readonly string[]): boolean {
    const isOne = userIDs.length === 1 && this.received?.callerId === userIDs[0];
    return this.state === "ringing" && !this.isGroup && isOne;
  }

  /** Enters the room of a call. A caller is connected once somebody else is there. */
  async enterRoom(): Promise<void> {
    this.state = "joining";
    const { media } = this.host;
    try {
      await this.whileRunning(media.enter(this.signals.details, this.isGroup));
    } catch (error) {
      this.failRoom(error);
      throw error;
    }
    this.isInRoom = true;
    this.people.openRoom();
    if (this.role === "callee" || this.people.isAnybodyHere) this.connect();
    this.checkAlone("alone");
  }

  async switchTo(mediaType: CallMediaType): Promise<void> {
    if (this.state !== "connected" || mediaType === this.signals.details.mediaType) {
      throw new CallFailure(ERROR_REQUEST_REFUSED);
    }

    await this.whileRunning(this.signals.switchTo(mediaType));
    this.setMediaType(mediaType);
  }

  /** Ends the call on this side at once, then tells the others. */
  leave(reason: EndReason = REASONS_TO_LEAVE[this.state]): void {
    if (this.isOver) return;

    const { state, signals, people, duration } = this;
    const ringing = people.userIDs.filter((userID) => people.find(userID) === "invited");
    this.finish(reason);
    switch (state) {
      case "inviting":
      case "dialing":
        return signals.withdraw();
      case "ringing":
        return signals.reject({ isPageInsecure: reason === "insecurePage" });
      case "joining":
      case "connected":
        this.goodbye = this.sayGoodbye(duration, ringing);
    }
  }

  /** The only way out. Nothing in it waits for the network. */
  finish(reason: EndReason): void {
    if (this.isOver) return;

    const { callId, duration, partner } = this;
    this.isOver = true;
    if (partner && !REASONS_ON_OTHER_DEVICES.includes(reason)) {
      this.host.leftCalls.add(partner, callId);
    }
    this.signals.close();
    this.end(new CallFailure(ERROR_REQUEST_REFUSED));
    this.othersLeft = this.host.handleEnd(this);
    if (this.connectedAt) this.host.tell("CALLING_END", { callId, reason, duration });
    else this.host.tell("ON_CALL_NOT_CONNECTED", { callId, reason });
  }

  /**
   * Everybody in a group can name the call and its invitations: only who has invited people speaks for them. Others say
   * what they do themselves, also to whoever hasn't heard of their invitation. Who has come later hears from those in the
   * call who isn't expected any more.
   */
  concerns({
    action,
    inviteID,
    inviter,
    inviteeList,
    isAboutSender = false,
    content,
  }: Signal): boolean {
    const invitation = this.signals.findKnown(inviteID);
    if (invitation) return invitation.inviter === inviter;

    const isOwnWord = action === "invite" || (isAboutSender && inviteeList[0] !== this.host.userID);
    const isEndOfWaiting = action === "timeout" || action === "cancel";
    const isFromInside = isEndOfWaiting && this.people.isInCall(inviter);
    return (isOwnWord || isFromInside) && content?.callId === this.callId;
  }

  /** Whether it begins another call between the same two people. Who is still here calls from another device. */
  isRepeatedBy(signal: Signal): boolean {
    const { inviter, content } = signal;
    const hasLeft = this.people.find(inviter) !== "here" || content?.leftCall === this.callId;
    return !isForSeveral(signal) && this.partner === inviter && hasLeft;
  }

  /** This user has called somebody who hasn't answered yet, and calls as well. */
  isCrossedBy(signal: Signal): boolean {
    const isPlaced = this.state === "inviting" || this.state === "dialing";
    return isPlaced && this.isRepeatedBy(signal);
  }

  /** The other one has left without being heard: whoever is in a call doesn't begin another. */
  giveWay(): void {
    if (this.state === "ringing") this.finish("cancelled");
    else this.leave();
  }

  /** Two call each other. The invitation of the smaller user ID stands, on both sides. */
  handleCrossing(signal: Signal): void {
    const { mediaType } = this.signals.details;
    if (this.host.userID < signal.inviter) {
      this.widenTo(signal.content!.mediaType, mediaType);
    } else {
      this.runAlone(this.takeOver(signal));
    }
  }

  /** Somebody else in the call has invited this user too. */
  handleFurtherInvitation(signal: Signal): void {
    if (!this.people.isInCall(signal.inviter)) return;

    this.signals.add(signal);
    if (this.state !== "ringing") this.runAlone(this.signals.acceptOne(signal.inviteID));
  }

  /** Who is in a group no more has no part in its calls. */
  handleGroupLost(groupID: string): void {
    if (groupID === this.signals.details.groupID) this.finish("groupLost");
  }

  /** The same signal may come twice: the second finds people where the first has put them. */
  handleSignal(signal: Signal): void {
    switch (signal.action) {
      case "invite":
        return this.handleRecord(signal);
      case "accept":
        return this.handleAcceptance(signal);
      case "reject":
        return this.handleRejection(signal);
      case "cancel":
        return this.handleCancel(signal);
      case "timeout":
        return this.handleTimeout(signal);
    }
  }

  handleEntered(userID: string): void {
    const { partner } = this;
    // Whoever talks to one person is heard by nobody else.
    if (partner && userID !== partner) return this.finish("overheard");

    this.people.enter(userID);
    this.aloneSince = 0;
    this.show(userID);
    if (this.state === "joining" && this.isInRoom) this.connect();
  }

  handleLeft(userID: string): void {
    if (this.isComingBack(userID)) this.people.expect(userID);
    else this.removeGone(userID);
  }

  /** What ends shows nobody: its news may come after those of the leaving. */
  handleAudio(userID: string, isAudioAvailable: boolean): void {
    if (isAudioAvailable) this.show(userID);
    this.tellOnceConnected("USER_AUDIO_AVAILABLE", { userID, isAudioAvailable });
  }

  handleVideo(userID: string, isVideoAvailable: boolean): void {
    if (isVideoAvailable) this.show(userID);
    this.tellOnceConnected("USER_VIDEO_AVAILABLE", { userID, isVideoAvailable });
  }

  handleConnectionLost(): void {
    const lostAt = Date.now();
    this.mediaLostAt = lostAt;
    after(longestWaits.media, () => {
      if (this.mediaLostAt === lostAt) this.finish("connectionLost");
    });
  }

  handleConnectionRecovered(): void {
    this.mediaLostAt = 0;
    this.mediaBackAt = Date.now();
  }

  /** The media client may have left the room. */
  async handleRoomFailure(): Promise<void> {
    if (!this.isInRoom) return;

    const { media } = this.host;
    try {
      await this.whileRunning(media.enterAgain(this.signals.details));
    } catch (error) {
      this.failRoom(error);
    }
  }

  /** Who leaves at the same moment as the others doesn't see them go: the service alone knows who is the last one. */
  private async sayGoodbye(duration: number, ringing: readonly string[]): Promise<void> {
    const { people, signals, isGroup } = this;
    const { isAnybodyComing, isAnybodyHere, canGoOnAlone } = people;
    const others = await this.othersLeft;
    const hasPartnerSaidIt = !isGroup && isAnybodyHere && others === 0;
    if (hasPartnerSaidIt) return;

    const isLast = others === undefined ? !isAnybodyComing : others === 0 && !canGoOnAlone;
    await signals.sayGoodbye({ duration, isLast, ringing });
  }

  /** The other one of two. */
  private get partner(): string | undefined {
    return this.isGroup ? undefined : this.people.onlyOne;
  }

  private removeGone(userID: string): void {
    if (!this.people.find(userID)) return;

    this.people.remove(userID);
    this.hide(userID);
    this.checkAlone("cancelled");
  }

  /** What has broken this user's line may have broken that of the others, too. Whoever is back first misses them. */
  private isComingBack(userID: string): boolean {
    const isListing = this.mediaLostAt > 0 || Date.now() - this.mediaBackAt < longestWaits.listing;
    return isListing && this.people.find(userID) === "here";
  }

  /** In whole seconds, until the last other one has left. */
  private get duration(): number {
    if (!this.connectedAt) return 0;
    return Math.floor(((this.aloneSince || Date.now()) - this.connectedAt) / 1000);
  }

  /** In a chat group one invitation lists everybody, else each gets one. */
  private async invite(userIDs: readonly string[], options: InvitationOptions): Promise<void> {
    for (const userID of userIDs) this.people.invite(userID, options.timeout);

    const { signals, people } = this;
    const present = people.userIDs.filter((userID) => people.find(userID) === "here");
    if (this.isInRoom) present.push(this.host.userID);
    const lists = signals.details.groupID ? [userIDs] : userIDs.map((userID) => [userID]);
    const sending = lists.map((invitees) => {
      const members = people.userIDs.filter((userID) => !invitees.includes(userID));
      return signals.invite(invitees, { members, present }, options);
    });
    const results = await this.whileRunning(Promise.allSettled(sending));
    const refusals = results.filter((result) => result.status === "rejected");
    if (refusals.length === 0 || signals !== this.signals) return;

    const refused = lists.filter((_, place) => results[place].status === "rejected").flat();
    // Somebody else may have brought them into the call meanwhile.
    const unreachable = refused.filter((userID) => people.find(userID) === "invited");
    for (const userID of unreachable) people.remove(userID);
    if (refusals.length === results.length) throw refusals[0].reason;
    if (unreachable.length > 0) this.host.tell("NO_RESP", { userIDList: unreachable });
  }

  private async takeOver(signal: Signal): Promise<void> {
    const { signals } = this;
    const { inviter, content } = signal;
    const { callId, roomId, strRoomId, starter, mediaType } = content!;
    const details = { ...signals.details, callId, roomId, strRoomId, starter };
    this.signals = new CallSignals(this.host, details);
    this.signals.add(signal);
    signals.withdraw({ isHidden: true });
    this.people.expect(inviter);
    this.widenTo(mediaType, signals.details.mediaType);
    await this.acceptInvitations();
    await this.enterRoom();
  }

  /** Of two who call each other, one who asks for video is enough. */
  private widenTo(mediaType: CallMediaType, wanted: CallMediaType): void {
    const { details } = this.signals;
    const wider = mediaType > details.mediaType ? mediaType : details.mediaType;
    this.signals.details = { ...details, mediaType: wider };
    if (wider !== wanted) this.host.tell("CALL_TYPE_CHANGED", { newCallType: wider });
  }

  private async acceptInvitations(): Promise<void> {
    this.state = "joining";
    try {
      await this.whileRunning(this.signals.accept());
    } catch (error) {
      const { code } = error as CallFailure;
      if (code === NO_NETWORK) this.leave("refused");
      else this.finish(code === ERROR_INVALID_INVITE_ID ? "cancelled" : "refused");
      throw error;
    }
  }

  private connect(): void {
    this.state = "connected";
    this.connectedAt = Date.now();
    this.host.tell("ON_CALL_BEGIN", { callId: this.callId });
    for (const tell of this.notes) tell();
    this.notes = [];
  }

  private failRoom(error: unknown): void {
    if (this.isOver) return;

    this.tellFailure(toFailure(error, CallEngineErrorCode.UNKNOWN));
    this.leave("roomFailed");
  }

  private tellFailure({ code, message }: CallFailure): void {
    this.host.tell("ERROR", { code, message });
  }

  /** No operation waits for it, and what goes wrong has ended the call already. */
  private runAlone(work: Promise<unknown>): void {
    work.catch((error: unknown) => this.host.log(`Call ${this.callId}: ${String(error)}`));
  }

  /** What people in the call tell without wanting an answer. */
  private handleRecord(signal: Signal): void {
    const { inviter, content } = signal;
    if (!content) return;

    if (content.command === "hangup") {
      // The news that somebody has left the room may come first.
      if (this.people.hasBeenInCall(inviter)) this.handleGoodbye(signal);
    } else if (this.people.isInCall(inviter)) {
      if (isInvitation(content)) this.handleNewcomers(signal);
      else this.handleSwitch(content.mediaType);
    }
  }

  private handleGoodbye(signal: Signal): void {
    const { inviter: userID } = signal;
    const { groupID } = this.signals.details;
    this.signals.forget(userID);
    if (this.isGroup && !groupID) return this.removeUnlessHere(userID);

    if (this.state === "ringing") return this.finish("cancelled");
    // All other phones that rang have fallen silent as well.
    this.removeUnanswered({ ...signal, inviteeList: this.people.userIDs });
    // Whoever thought to be the last one may not have seen everybody.
    if (this.people.userIDs.some((other) => other !== userID)) this.removeUnlessHere(userID);
    else this.finish("hangup");
  }

  /** Who says that he is gone may stay and listen: the room tells when he has left it. */
  private removeUnlessHere(userID: string): void {
    if (this.people.find(userID) !== "here") this.removeGone(userID);
  }

  private handleSwitch(mediaType: CallMediaType): void {
    if (mediaType === this.signals.details.mediaType) return;

    this.setMediaType(mediaType);
    this.tellOnceConnected("CALL_TYPE_CHANGED", { newCallType: mediaType });
  }

  private setMediaType(mediaType: CallMediaType): void {
    this.signals.details = { ...this.signals.details, mediaType };
    if (mediaType === QEPCallType.AUDIO_CALL) this.runAlone(this.host.media.closeCamera());
  }

  /** Who talks to one person hears of nobody else, and goes when somebody comes. */
  private handleNewcomers(signal: Signal): void {
    if (!this.isGroup) return;

    const { inviteeList, content } = signal;
    this.signals.addKnown(signal.inviteID, signal);
    for (const userID of inviteeList) {
      if (userID === this.host.userID || this.people.find(userID)) continue;
      if (this.people.userIDs.length >= MAX_ROOM_MEMBERS) return;

      this.people.invite(userID, content?.timeout ?? DEFAULT_TIMEOUT_SECONDS);
      this.tellOnceConnected("ON_USER_INVITING", { userID });
    }
  }

  private handleAcceptance({ inviter, inviteeList: [userID], content }: Signal): void {
    if (userID === this.host.userID) return this.handleOwnAnswer();
    if (this.people.find(userID) !== "invited") return;

    this.people.expect(userID);
    // With the first answer the inviter has gone into the room, and may have left it again.
    const isInviterComing = this.people.find(inviter) === "expected";
    if (this.state === "ringing" && isInviterComing)
      this.people.expect(inviter, { isInRoom: true });
    if (!this.isGroup && content) this.widenTo(content.mediaType, this.signals.details.mediaType);
    if (this.state === "inviting" || this.state === "dialing") this.runAlone(this.enterRoom());
  }

  private handleRejection({ inviteeList: [userID], content }: Signal): void {
    if (userID === this.host.userID) return this.handleOwnAnswer();
    if (this.people.find(userID) !== "invited") return;

    this.people.remove(userID);
    this.signals.forget(userID);
    if (content?.isBusy) this.tellOnceConnected("LINE_BUSY", { userID });
    else this.tellOnceConnected("REJECT", { userID, isPageInsecure: content?.isPageInsecure });
    this.checkAlone(content?.isBusy ? "busy" : "rejected");
  }

  /** From another device. */
  private handleOwnAnswer(): void {
    if (this.state === "ringing") this.finish("handledElsewhere");
  }

  private handleCancel(signal: Signal): void {
    const { inviteID, inviter } = signal;
    this.signals.remove(inviteID);
    const isWaiting = ["inviting", "dialing", "ringing"].includes(this.state);
    const isCalledOff = isWaiting && !this.signals.hasInvitations;
    if (isCalledOff || !this.isGroup) return this.finish("cancelled");

    // Who cancels before being in the room isn't coming.
    if (this.people.find(inviter) === "expected") this.removeGone(inviter);
    this.removeUnanswered(signal);
  }

  private handleTimeout(signal: Signal): void {
    const { inviteID, inviteeList } = signal;
    if (inviteeList.includes(this.host.userID)) {
      this.signals.remove(inviteID);
      if (this.state === "ringing" && !this.signals.hasInvitations) return this.finish("noAnswer");
    }
    this.removeUnanswered(signal);
  }

  /** Whom somebody else has invited may still come. */
  private removeUnanswered({ inviteID, inviteeList }: Signal): void {
    const invitees = this.signals.findKnown(inviteID)?.inviteeList ?? inviteeList;
    const userIDList = inviteeList.filter(
      (userID) => invitees.includes(userID) && this.people.find(userID) === "invited",
    );
    if (userIDList.length === 0) return;

    for (const userID of userIDList) {
      this.people.remove(userID);
      this.signals.forget(userID);
    }
    this.tellOnceConnected("NO_RESP", { userIDList });
    this.checkAlone("noAnswer");
  }

  private handleLate(userID: string, whereabouts: Whereabouts): void {
    if (this.isOver) return;

    if (whereabouts === "invited") this.tellOnceConnected("NO_RESP", { userIDList: [userID] });
    else this.hide(userID);
    this.checkAlone("noAnswer");
  }

  /** In the room somebody may come back. */
  private checkAlone(reason: EndReason): void {
    if (this.isOver || !this.people.isEmpty || this.aloneSince) return;
    if (this.state !== "joining" && this.state !== "connected") return this.finish(reason);
    if (!this.isInRoom) return;

    const since = Date.now();
    this.aloneSince = since;
    after(longestWaits.alone, () => {
      if (this.aloneSince === since) this.leave("alone");
    });
  }

  private show(userID: string): void {
    if (this.shown.has(userID)) return;

    this.shown.add(userID);
    this.tellOnceConnected("USER_ENTER", { userID });
  }

  /** Between two the view stays as long as the call. */
  private hide(userID: string): void {
    if (!this.isGroup) return;

    this.shown.delete(userID);
    this.tellOnceConnected("USER_LEAVE", { userID });
  }

  private tellOnceConnected<Name extends CoreEventName>(
    event: Name,
    contents: CallEventContents[Name],
  ): void {
    const tell = () => this.host.tell(event, contents);
    if (this.role === "callee" && !this.connectedAt) this.notes.push(tell);
    else tell();
  }
}

/** Whether an invitation leads into a group call. The call screens tell it by the same list. */
export function isForSeveral(invitation: Signal): boolean {
  return invitation.groupID !== "" || findCallees(invitation).length > 1;
}

/** Everybody but the inviter, each once, however often they are named. */
function findCallees({ inviter, inviteeList, content }: Signal): string[] {
  const people = new Set([...inviteeList, ...(content?.members ?? [])]);
  people.delete(inviter);
  return [...people];
}
