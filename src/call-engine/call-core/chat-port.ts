import { Emitter, parseRecord } from "#common";
import {
  type CallContent,
  isEntitled,
  readCall,
  readSignal,
  SignalingActionType,
  writeCall,
} from "#messaging";

import type { JSKov } from "../services/chat-bridge.ts";
import { longestWaits } from "./call-rules.ts";
import { ask, decode } from "./edge.ts";
import type { OfflinePushInfo } from "./operations.ts";
import { QEPCallType } from "./values.ts";
import { pause } from "./waiting.ts";

/** Something that somebody says of an invitation. Only who may say it is heard. */
export interface Signal {
  readonly action: SignalAction;
  readonly inviteID: string;
  readonly inviter: string;
  /** Empty between two. */
  readonly groupID: string;
  /** Whom it is about: the invited people, or the one who answers. */
  readonly inviteeList: readonly string[];
  /** Whether it is an answer of the one whom it is about. */
  readonly isAboutSender?: boolean;
  readonly content: CallContent | undefined;
}

export type SignalAction = "invite" | "cancel" | "accept" | "reject" | "timeout";

export interface ChatPortEvents {
  /** May come twice in a group: as a signal, and as a message. */
  signal: [signal: Signal];
  /** The messaging client has written into the chat by itself. */
  written: [message: object];
  /** The user is in this chat group no more. */
  groupLost: [groupID: string];
  kickedOffline: [];
  signatureExpired: [];
}

export interface Invitation {
  /** Nobody in a record of the chat group. */
  readonly inviteeList: readonly string[];
  readonly groupID: string;
  readonly content: CallContent;
  readonly offlinePushInfo?: OfflinePushInfo;
}

export interface CallUser {
  readonly sdkAppId: number;
  readonly userID: string;
  readonly userSig: string;
}

/** How calls use messages. Whatever sends answers with the message, which the chat shows as a line of the call. */
export interface ChatPort extends Pick<Emitter<ChatPortEvents>, "on"> {
  readonly isConnected: boolean;
  login(user: CallUser): Promise<void>;
  logout(): Promise<void>;
  setSelfInfo(nick: unknown, avatar: unknown): Promise<void>;
  invite(invitation: Invitation): Promise<{ inviteID: string; message: object }>;
  answer(
    action: "accept" | "reject" | "cancel",
    inviteID: string,
    content: CallContent,
  ): Promise<object>;
  close(): void;
}

const NO_PUSH = { disablePush: true };
const GROUP_CHAT = "GROUP";

const EVENT_ACTIONS = new Map<string, SignalAction>([
  ["onNewInvitationReceived", "invite"],
  ["onInvitationCancelled", "cancel"],
  ["onInviteeAccepted", "accept"],
  ["onInviteeRejected", "reject"],
  ["onInvitationTimeout", "timeout"],
]);
const MESSAGE_ACTIONS = new Map<number | undefined, SignalAction>([
  [SignalingActionType.INVITE, "invite"],
  [SignalingActionType.CANCEL_INVITE, "cancel"],
  [SignalingActionType.ACCEPT_INVITE, "accept"],
  [SignalingActionType.REJECT_INVITE, "reject"],
  [SignalingActionType.INVITE_TIMEOUT, "timeout"],
]);

/** Messages over the chat bridge. */
export class BridgedChat extends Emitter<ChatPortEvents> implements ChatPort {
  isConnected = true;
  private userID = "";
  /** The messaging client refuses an answer while another one is on its way. */
  private lastAnswer: Promise<unknown> = Promise.resolve();

  constructor(private readonly bridge: JSKov) {
    super();
    bridge.bindObserver({ onJSEvent: this.handleEvent.bind(this), delete() {} });
  }

  async login({ sdkAppId, userID, userSig }: CallUser): Promise<void> {
    this.userID = userID;
    await ask(this.bridge, "login", { sdkAppId, userId: userID, userSig, testEnv: false });
    this.isConnected = true;
  }

  /** Whoever has just been told that a call is over hears it first, unless the service is out of reach. */
  async logout(): Promise<void> {
    await Promise.race([this.lastAnswer, pause(longestWaits.goodbye)]);
    await ask(this.bridge, "logout", {});
  }

  async setSelfInfo(nick: unknown, avatar: unknown): Promise<void> {
    await ask(this.bridge, "updateMyProfile", { nick, avatar });
  }

  /** Asked for directly, since the other way answers with the signal's text alone. */
  async invite(invitation: Invitation): Promise<{ inviteID: string; message: object }> {
    const { inviteeList, groupID, content, offlinePushInfo = NO_PUSH } = invitation;
    const receiver = groupID
      ? { userID: groupID, groupID, inviteeList }
      : { userID: inviteeList[0] };
    const { timeout } = content;
    const options = { ...receiver, data: writeCall(content), timeout, offlinePushInfo };
    const answer = await this.bridge.syncCallJS("invite", JSON.stringify(options));
    const { inviteID, data } = answer as { inviteID: string; data: { message: object } };
    return { inviteID, message: data.message };
  }

  async answer(action: SignalAction, inviteID: string, content: CallContent): Promise<object> {
    const options = { inviteID, data: writeCall(content), offlinePushInfo: NO_PUSH };
    const answer = this.lastAnswer.then(() => ask(this.bridge, action, options));
    this.lastAnswer = answer.catch(() => {});
    const { response } = (await answer) as { response: string };
    return parseRecord(response)?.message as object;
  }

  close(): void {
    this.removeAllListeners();
    this.bridge.unBindObserver();
  }

  private handleEvent(name: string, data: unknown): void {
    const action = EVENT_ACTIONS.get(name);
    if (action) return this.handleSignal(action, data as SignalRecord);

    switch (name) {
      case "onNewMessageReceived":
        for (const message of decode(data) as MessageRecord[]) this.handleMessage(message);
        break;
      case "onConnectSuccess":
        this.isConnected = true;
        break;
      case "onConnectFailed":
        this.isConnected = false;
        break;
      case "onGroupLost":
        this.emit("groupLost", (data as { groupID: string }).groupID);
        break;
      case "onKickedOffline":
        this.emit("kickedOffline");
        break;
      case "onUserSigExpired":
        this.emit("signatureExpired");
    }
  }

  private handleSignal(action: SignalAction, record: SignalRecord): void {
    const { inviteID, inviter, groupID, invitee, inviteeList = [], data, message } = record;
    if (message) this.emit("written", message);
    this.emit("signal", {
      action,
      inviteID,
      inviter,
      groupID,
      inviteeList: invitee === undefined ? inviteeList : [invitee],
      isAboutSender: invitee !== undefined,
      content: readContent(data, groupID ? undefined : inviter),
    });
  }

  /**
   * Signals reach only those whom an invitation lists. Whoever is in a group call already reads in the group's messages
   * who else is invited, and what they answer. Between two, the cancel of an invitation that has just been accepted is
   * no signal any more. The group is the one in which it was written: the text could name any.
   */
  private handleMessage({ from, conversationID, payload }: MessageRecord): void {
    const signal = readSignal(payload?.data);
    const action = MESSAGE_ACTIONS.get(signal?.actionType);
    const content = readContent(signal?.data);
    if (!signal || !action || !content) return;

    const { inviteID, inviter, inviteeList } = signal;
    const groupID = conversationID.startsWith(GROUP_CHAT)
      ? conversationID.slice(GROUP_CHAT.length)
      : "";
    const isAboutSender =
      action !== "cancel" && inviteeList.length === 1 && inviteeList[0] === from;
    const isSignalToo = action === "invite" && inviteeList.includes(this.userID);
    const counts = groupID
      ? !isSignalToo && isEntitled(signal, from, signal)
      : action === "cancel" && conversationID === `C2C${inviter}`;
    if (!counts) return;

    this.emit("signal", {
      action,
      inviteID,
      inviter,
      groupID,
      inviteeList,
      isAboutSender,
      content,
    });
  }
}

interface SignalRecord extends Pick<Signal, "inviteID" | "inviter" | "groupID"> {
  readonly invitee?: string;
  readonly inviteeList?: readonly string[];
  readonly data: string;
  readonly message?: object;
}

interface MessageRecord {
  readonly from: string;
  readonly conversationID: string;
  readonly payload?: { readonly data?: unknown };
}

/**
 * Nothing when it isn't known what is said of the call. Between two only who has sent the invitation can have begun it.
 */
function readContent(text: unknown, inviter?: string): CallContent | undefined {
  const call = readCall(text);
  if (!call?.command) return undefined;

  const { command, mediaType, starter } = call;
  return {
    ...call,
    command,
    mediaType: mediaType || QEPCallType.AUDIO_CALL,
    starter: inviter ?? starter,
  };
}
