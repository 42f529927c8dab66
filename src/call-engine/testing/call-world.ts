/*
 * Simulates the chat and media services in memory, so that several devices can call each other
 * with delays, outages and expiring invitations. One world holds the chats, groups and rooms, and
 * each device joins it with a chat client and a media client. A chat message waits for its
 * sender's connection, is recorded by the world and then queued at every receiving device. Rooms
 * are sets of media clients, which tell each other who enters and leaves. Both kinds of client
 * pass what they hear through a promise chain, so random delays don't change the order of arrival.
 */
import { Emitter } from "#common";
import type { QVMRCloud } from "#media-cloud";
import type { CallContent } from "#messaging";

import { CallFailure } from "../call-core/call-failure.ts";
import type {
  CallUser,
  ChatPort,
  ChatPortEvents,
  Invitation,
  Signal,
  SignalAction,
} from "../call-core/chat-port.ts";
import type { MediaPort, MediaPortEvents, Room } from "../call-core/media-port.ts";
import { CallEngineErrorCode } from "../errors/error-codes.ts";

/** How long a message that can't get out is kept. */
const LONGEST_OUTAGE_MS = 30_000;
/** After it the service takes somebody out of a room. */
const MEDIA_PATIENCE_MS = 30_000;
/**
 * Leaving a room waits this long at most for the number of people who stay.
 */
const LONGEST_COUNT_MS = 1000;
/** Between two lists of those who are in a room. */
const LIST_INTERVAL_MS = 10_000;
/**
 * With a timeout of 30 s an invited device gives up after 30 to 32 s and the inviter after 35 s,
 * each counted from when it kept the invitation. So the invitees' own timeouts normally come
 * first.
 */
const INVITER_PATIENCE_SECONDS = 5;
const LONGEST_HESITATION_SECONDS = 2;

/** A line that the chat keeps. */
export interface ChatLine {
  readonly from: string;
  readonly action: SignalAction;
  readonly content: CallContent;
}

/** The services that calls need, in memory: who talks to whom, and who is in which room. */
export class CallWorld {
  readonly chats: MemoryChat[] = [];
  readonly rooms = new Map<string, Set<MemoryMedia>>();
  readonly groups = new Map<string, readonly string[]>();
  /**
   * Every message that gets out is recorded once, however many devices receive it, even if there
   * are none.
   */
  readonly lines: ChatLine[] = [];
  private lastInviteID = 0;

  /** Chance decides between 0 and 1, so that a test can repeat what it has seen. */
  constructor(
    readonly random: () => number,
    /** How long a message is on its way to the service, or from there. */
    private readonly delayMs: () => number,
  ) {}

  /**
   * The numbers run per world, so a repeated test sees the same IDs.
   */
  nextInviteID(): string {
    return `invitation-${++this.lastInviteID}`;
  }

  wait(): Promise<void> {
    // Each call asks for a new delay, so of two messages the later one may have the shorter way.
    return pause(this.delayMs());
  }

  /** Nobody can answer in the group any more. */
  dissolve(groupID: string): void {
    this.groups.delete(groupID);
    for (const chat of this.chats) chat.forgetGroup(groupID);
  }

  /** To everybody whom the chat has, and to the sender's other devices. */
  deliver(sender: MemoryChat, to: string, signal: SignalWithContent): void {
    this.lines.push({ from: sender.userID, action: signal.action, content: signal.content });
    // Without a group of that name, the target is taken as a single user's ID. The set keeps a
    // sender who belongs to the group from counting twice.
    const receivers = new Set([...(this.groups.get(to) ?? [to]), sender.userID]);
    for (const chat of this.chats) {
      if (chat !== sender && receivers.has(chat.userID)) chat.hear(signal, sender.userID);
    }
  }
}

type SignalWithContent = Signal & { readonly content: CallContent };

interface OpenInvitation extends Omit<SignalWithContent, "action"> {
  readonly invitees: Set<string>;
}

/** One device's messaging client, with the rules of signaling. */
export class MemoryChat extends Emitter<ChatPortEvents> implements ChatPort {
  isConnected = true;
  userID = "";
  private readonly invitations = new Map<string, OpenInvitation>();
  /**
   * Resolved while the line is up. A cut replaces it with a promise that resolves when the outage
   * ends, and both sending and hearing wait for it.
   */
  private connection: Promise<void> = Promise.resolve();
  private arrival: Promise<void> = Promise.resolve();
  /**
   * Chains the answers of this device, so that each one sees what the one before it has settled.
   */
  private lastAnswer: Promise<unknown> = Promise.resolve();

  constructor(private readonly world: CallWorld) {
    super();
    world.chats.push(this);
  }

  async login({ userID }: CallUser): Promise<void> {
    this.userID = userID;
  }

  async logout(): Promise<void> {
    this.userID = "";
  }

  async setSelfInfo(): Promise<void> {}

  close(): void {
    this.removeAllListeners();
    this.world.chats.splice(this.world.chats.indexOf(this), 1);
  }

  /** What is said meanwhile in either direction comes later. */
  cut(lengthMs: number): void {
    this.isConnected = false;
    this.connection = pause(lengthMs).then(() => {
      this.isConnected = true;
    });
  }

  forgetGroup(lostID: string): void {
    // Loops over a copy, since entries are deleted on the way, and leaves the set of open invitees
    // out of what listeners get.
    for (const { invitees: _, ...invitation } of [...this.invitations.values()]) {
      if (invitation.groupID !== lostID) continue;

      this.invitations.delete(invitation.inviteID);
      this.emit("signal", { ...invitation, action: "cancel", inviteeList: [] });
    }
    this.emit("groupLost", lostID);
  }

  async invite({ inviteeList, groupID, content }: Invitation) {
    const inviteID = this.world.nextInviteID();
    const invitation = { inviteID, inviter: this.userID, groupID, inviteeList, content };
    const message = await this.send("invite", invitation, groupID || inviteeList[0]);
    // Kept only once the service has taken the message: a failed send leaves no invitation behind,
    // and the expiry counts from here.
    this.keep(invitation, INVITER_PATIENCE_SECONDS);
    return { inviteID, message };
  }

  answer(
    action: "accept" | "reject" | "cancel",
    inviteID: string,
    content: CallContent,
  ): Promise<object> {
    // Looks the invitation up only when its turn comes. If a one-to-one call is accepted and
    // rejected at once, the accept empties the invitation and the reject fails with the
    // invalid-invitation error.
    const answer = this.lastAnswer.then(async () => {
      const invitation = this.invitations.get(inviteID);
      const isOwn = invitation?.inviter === this.userID;
      const mayAnswer = action === "cancel" ? isOwn : invitation?.invitees.has(this.userID);
      if (!invitation || !mayAnswer) {
        throw new CallFailure(CallEngineErrorCode.ERROR_INVALID_INVITE_ID);
      }

      // A cancel names those who haven't answered yet; any other answer names just this user.
      const inviteeList = action === "cancel" ? [...invitation.invitees] : [this.userID];
      const signal = { ...invitation, inviteeList, content };
      const message = await this.send(action, signal, this.receiverOf(invitation));
      // Settled only after a successful send, so an answer that fails to get out can be tried
      // again.
      this.settle(action, signal);
      return message;
    });
    // The chain swallows the failure, which the caller still gets, so that later answers aren't
    // blocked.
    this.lastAnswer = answer.catch(() => {});
    return answer;
  }

  hear(signal: SignalWithContent, from: string): void {
    // The delay starts at once, not when the turn comes. Messages with delays of 50 and 10 ms sent
    // together are both handled after 50 ms, in the order of sending.
    const way = this.world.wait();
    this.arrival = this.arrival
      .then(() => this.connection)
      .then(() => way)
      .then(() => this.handleArrival(signal, from));
  }

  private handleArrival(signal: SignalWithContent, from: string): void {
    const { action, inviteID, inviter, groupID, inviteeList } = signal;
    const isInvited = inviteeList.includes(this.userID);
    // A group's messages tell it, too.
    const isRead = groupID ? action !== "invite" || !isInvited : action === "cancel";
    // This is the message as read in the conversation, apart from the signal for a kept invitation
    // further down. A cancel of an open invitation is therefore emitted twice.
    if (isRead && (action !== "cancel" || from === inviter)) this.emit("signal", signal);

    if (action === "invite") {
      // Group members who aren't invited have read the message above, but keep no invitation and
      // so can't answer.
      if (groupID && !isInvited) return;
      this.keep(signal, this.world.random() * LONGEST_HESITATION_SECONDS);
      this.emit("signal", signal);
    } else if (this.invitations.get(inviteID)?.inviter === inviter) {
      this.settle(action, signal);
      this.emit("signal", signal);
    }
  }

  private keep(invitation: Omit<SignalWithContent, "action">, patienceSeconds: number): void {
    const { inviteID, inviteeList, content } = invitation;
    this.invitations.set(inviteID, { ...invitation, invitees: new Set(inviteeList) });
    // Without a timeout the invitation stays until it is answered or cancelled, or its group is
    // lost.
    if (!content.timeout) return;

    setTimeout(() => void this.handleExpiry(inviteID), (content.timeout + patienceSeconds) * 1000);
  }

  private async handleExpiry(inviteID: string): Promise<void> {
    const invitation = this.invitations.get(inviteID);
    const isOwn = invitation?.inviter === this.userID;
    // Timers aren't cleared when an invitation ends, so each one checks that there is still
    // something for this user to let expire.
    if (!invitation || !(isOwn || invitation.invitees.has(this.userID))) return;

    const inviteeList = isOwn ? [...invitation.invitees] : [this.userID];
    const signal = { ...invitation, action: "timeout" as const, inviteeList };
    // Settled before sending, so that an answer given meanwhile finds the invitation closed. If
    // the message can't get out, "written" is left out but the timeout is still signalled.
    this.settle("timeout", signal);
    const message = await this.send("timeout", signal, this.receiverOf(invitation)).catch(() => {});
    if (message) this.emit("written", message);
    this.emit("signal", signal);
  }

  /**
   * Strikes out those who have answered. With ben and cem invited, a reject by ben leaves the
   * invitation open for cem, and cem's answer then removes it. A cancel removes it whoever is
   * left.
   */
  private settle(action: SignalAction, { inviteID, inviteeList }: Signal | OpenInvitation): void {
    const invitees = this.invitations.get(inviteID)?.invitees;
    for (const userID of inviteeList) invitees?.delete(userID);
    if (action === "cancel" || invitees?.size === 0) this.invitations.delete(inviteID);
  }

  private receiverOf({ groupID, inviter, inviteeList }: OpenInvitation): string {
    // Reads the original list of invitees and not the shrinking set, which an expiry has already
    // emptied by now.
    return groupID || (inviter === this.userID ? inviteeList[0] : inviter);
  }

  /** Ends when the service has taken it, and fails when the connection is away for too long. */
  private async send(
    action: SignalAction,
    signal: Omit<SignalWithContent, "action">,
    to: string,
  ): Promise<object> {
    await Promise.race([
      this.connection,
      pause(LONGEST_OUTAGE_MS).then(() => Promise.reject(new CallFailure(2805))),
    ]);
    // One delay leads to the service and another back from it, so receivers may hear the message
    // before the sender knows it was taken.
    await this.world.wait();
    const { inviteID, inviter, groupID, inviteeList, content } = signal;
    const isAnswer = action !== "invite" && action !== "cancel";
    // True when an invitee answers or times out for themselves; false for the inviter's timeout,
    // which names others.
    const isAboutSender = isAnswer && inviteeList.length === 1 && inviteeList[0] === this.userID;
    const sent = { action, inviteID, inviter, groupID, inviteeList, isAboutSender, content };
    this.world.deliver(this, to, sent);
    await this.world.wait();
    return { ID: `${action}-${inviteID}`, from: this.userID, command: content.command };
  }
}

/** One device's camera, microphone and way into rooms. */
export class MemoryMedia extends Emitter<MediaPortEvents> implements MediaPort {
  isCameraOn = false;
  isMicrophoneOn = false;
  userID = "";
  private room: Set<MemoryMedia> | undefined;
  /** Whom the client has told of, and not that they have gone. */
  private readonly told = new Set<string>();
  /**
   * Counts entering and leaving, so that an entry still on its way notices that a later call has
   * overtaken it.
   */
  private entries = 0;
  private arrival: Promise<void> = Promise.resolve();
  /** Until then the service doesn't hear that a room is left. */
  private lostUntil = 0;

  constructor(private readonly world: CallWorld) {
    super();
  }

  async setUser({ userID }: CallUser): Promise<void> {
    this.userID = userID;
  }

  async enter({ roomId, strRoomId }: Room): Promise<void> {
    const entry = ++this.entries;
    await this.world.wait();
    if (entry !== this.entries) return;

    const name = strRoomId || String(roomId);
    const room = this.world.rooms.get(name) ?? new Set();
    this.world.rooms.set(name, room);
    // This client has to be out of the set before the loop below, or entering the same room again
    // would make it remove itself.
    room.delete(this);
    for (const other of room) {
      if (other.userID === this.userID) other.handleRemoval();
    }
    for (const other of room) {
      // Both sides are told before this client joins the set, so it doesn't hear of itself.
      other.hear("entered", this.userID);
      this.hear("entered", other.userID);
    }
    room.add(this);
    this.room = room;
    void this.followList(room);
    await this.world.wait();
  }

  async enterAgain(): Promise<void> {}

  async leave(): Promise<number | undefined> {
    this.entries++;
    this.told.clear();
    this.isCameraOn = false;
    this.isMicrophoneOn = false;
    const { room } = this;
    // Cleared before removeFrom runs, which takes a client whose room is still this one as having
    // come back and leaves it in.
    this.room = undefined;
    const lostMs = Math.max(0, this.lostUntil - Date.now());
    const leaving = pause(lostMs).then(() => this.removeFrom(room));
    // The removal goes on even when the time limit answers first with undefined. If the line stays
    // lost for 7 s more, the caller goes on after 1 s and the others hear of the leaving after 7
    // s.
    return Promise.race([leaving, pause(LONGEST_COUNT_MS).then(() => undefined)]);
  }

  /** As when the page goes without a word, or the network for long. */
  disappear(): void {
    const { room } = this;
    this.room = undefined;
    this.removeFrom(room);
  }

  /** Answers how many stay. */
  private removeFrom(room: Set<MemoryMedia> | undefined): number | undefined {
    // Undefined also covers a client that the service had removed already, so nobody is told
    // twice.
    if (this.room === room || !room?.delete(this)) return undefined;

    // While another client of the same user is in the room, the user hasn't left for the others.
    const isStillThere = [...room].some(({ userID }) => userID === this.userID);
    if (!isStillThere) {
      for (const other of room) {
        other.hear("left", this.userID);
        other.hear("audioAvailable", this.userID, false);
      }
    }
    return room.size;
  }

  cut(lengthMs: number): void {
    this.emit("connectionLost");
    this.lostUntil = Date.now() + Math.min(lengthMs, MEDIA_PATIENCE_MS);
    // A cut of 12 s ends with "connectionRecovered". One of 30 s or more never does: the client
    // drops out of the room after 30 s.
    if (lengthMs < MEDIA_PATIENCE_MS) {
      void pause(lengthMs).then(() => this.emit("connectionRecovered"));
    } else {
      void pause(MEDIA_PATIENCE_MS).then(() => this.disappear());
    }
  }

  /** The service starts again, and lets everybody in anew: whoever is back first finds the others gone. */
  async restart(lengthMs: number): Promise<void> {
    const { room } = this;
    // Only the membership goes; the client's own room stays set, so it can tell after the pause
    // whether it has left or moved meanwhile.
    if (!room?.delete(this)) return;

    this.emit("connectionLost");
    await pause(lengthMs);
    if (this.room !== room) return;

    this.emit("connectionRecovered");
    // Runs before the others are announced. If ann is back after 1 s and ben after 2 s, ann first
    // hears that ben has left and then that he has entered.
    this.missPeople(room);
    for (const other of room) {
      other.hear("entered", this.userID);
      this.hear("entered", other.userID);
    }
    room.add(this);
  }

  async openCamera(): Promise<void> {
    await this.world.wait();
    this.isCameraOn = true;
  }

  async closeCamera(): Promise<void> {
    this.isCameraOn = false;
  }

  async openMicrophone(): Promise<void> {
    await this.world.wait();
    this.isMicrophoneOn = true;
  }

  async closeMicrophone(): Promise<void> {
    this.isMicrophoneOn = false;
  }

  async switchCamera(): Promise<void> {}
  async startRemoteView(): Promise<void> {}
  async stopRemoteView(): Promise<void> {}
  async setQuality(): Promise<void> {}
  async setLocalRenderParams(): Promise<void> {}
  async setRemoteRenderParams(): Promise<void> {}
  async callExperimentalAPI(): Promise<void> {}
  setLogLevel(): void {}
  log(): void {}

  getCloud(): QVMRCloud {
    throw new Error("There is no media cloud in memory");
  }

  close(): void {
    this.removeAllListeners();
  }

  /** While the line was away somebody may have gone unheard. */
  private async followList(room: Set<MemoryMedia>): Promise<void> {
    while (this.room === room) {
      await pause(LIST_INTERVAL_MS);
      // During a restart the client still has its room but isn't in the set, and mustn't compare
      // lists then.
      if (room.has(this)) this.missPeople(room);
    }
  }

  private missPeople(room: Set<MemoryMedia>): void {
    const present = new Set([...room].map(({ userID }) => userID));
    for (const userID of this.told) if (!present.has(userID)) this.hear("left", userID);
  }

  private hear<Name extends "entered" | "left" | "audioAvailable">(
    event: Name,
    ...contents: MediaPortEvents[Name]
  ): void {
    // The room at the time of sending. While a client first enters it is still undefined, which is
    // why the check below lets such news through.
    const { room } = this;
    const way = this.world.wait();
    this.arrival = this.arrival
      .then(() => way)
      .then(() => {
        // News of a room that the client has left or changed since is dropped.
        if (!this.room || (room && this.room !== room)) return;

        // Updated on arrival and not on sending, so the set matches what listeners have really
        // been told.
        if (event === "entered") this.told.add(contents[0]);
        if (event === "left") this.told.delete(contents[0]);
        this.emit(event, ...contents);
      });
  }

  /** The service lets each user in once. */
  handleRemoval(): void {
    this.room?.delete(this);
    // The room is cleared at once, while "removed" follows after a delay. The others hear no
    // "left", because the same user is just entering with another client.
    this.room = undefined;
    void this.world.wait().then(() => this.emit("removed"));
  }
}

function pause(lengthMs: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, lengthMs));
}
