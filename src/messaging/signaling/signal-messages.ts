import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { SendMessageOptions } from "../messages/message-requests.ts";
import {
  HIDING_WORD,
  isInvitation,
  readCall,
  SIGNAL_BUSINESS_ID,
  SignalingActionType,
  type SignalingData,
  writeCall,
} from "../protocol/index.ts";
import type { OnlineSignalingStore, OpenInvitation } from "./invitation-store.ts";

type SignalOptions = Pick<SendMessageOptions, "onlineUserOnly" | "offlinePushInfo">;

export interface InviteOptions extends SignalOptions {
  readonly userID: string;
  /** With a group the invitation goes to all its members, and those on the list are invited. */
  readonly groupID?: string;
  readonly inviteeList?: readonly string[];
  readonly data?: string;
  /** In seconds; without it the invitation never runs out. */
  readonly timeout?: number;
}

export interface AnswerOptions extends SignalOptions {
  readonly inviteID: string;
  readonly data?: string;
}

export interface BuiltSignal {
  readonly signaling: ChatMessage;
  readonly signalingData: SignalingData;
  readonly signalingExtensionOptions: SendMessageOptions;
}

/** As large as the random numbers of messages. */
const NUMBER_RANGE = 100_000_000;

/** Words in a signal's text that keep it out of the chat's last message and unread number. */
const HIDING_WORDS = [HIDING_WORD, "excludeOriginalSignalingFromHistoryMessage"];
const TIMEOUT_HIDING_WORD = "excludeTimeoutSignalingFromHistoryMessage";

/** Makes the messages that carry signals. What is about an invitation needs it in the store. */
export class SignalingMessageBuilder {
  constructor(
    private readonly core: PluginCore,
    private readonly store: OnlineSignalingStore,
  ) {}

  createInviteSignaling(options: InviteOptions): BuiltSignal {
    const { userID, groupID = "", inviteeList = [], data = "", timeout = 0 } = options;
    const invitees = groupID ? [...inviteeList] : [userID];
    return this.build(invitees[0], options, {
      businessID: SIGNAL_BUSINESS_ID,
      timeout,
      data,
      inviteID: createInviteID(),
      groupID,
      actionType: SignalingActionType.INVITE,
      inviter: this.core.common.getCurrentUserID(),
      inviteeList: invitees,
    });
  }

  createCancelSignaling(options: AnswerOptions): BuiltSignal {
    const { inviteeList } = this.getInvitation(options.inviteID);
    return this.answer(SignalingActionType.CANCEL_INVITE, options, inviteeList, inviteeList[0]);
  }

  createAcceptSignaling(options: AnswerOptions): BuiltSignal {
    return this.answerInviter(SignalingActionType.ACCEPT_INVITE, options);
  }

  createRejectSignaling(options: AnswerOptions): BuiltSignal {
    return this.answerInviter(SignalingActionType.REJECT_INVITE, options);
  }

  /** The chat reads in it what kind of call nobody has answered. */
  createTimeoutSignaling({
    inviteID,
    isInviter = false,
  }: {
    inviteID: string;
    isInviter?: boolean;
  }): BuiltSignal {
    const open = this.getInvitation(inviteID);
    const { inviteeList, timeout, signaling: invitation } = open;
    const options = { inviteID, data: describeUnanswered(open) };
    const action = SignalingActionType.INVITE_TIMEOUT;
    if (isInviter) return this.answer(action, options, inviteeList, inviteeList[0]);

    // The same at all of the user's devices: the service takes the second notice for the first one, sent again.
    const signal = this.answerInviter(action, options);
    signal.signaling.clientTime = invitation.time + timeout;
    signal.signaling.random = numberFrom(inviteID);
    return signal;
  }

  private answerInviter(actionType: number, options: AnswerOptions): BuiltSignal {
    const { inviter } = this.getInvitation(options.inviteID);
    return this.answer(actionType, options, [this.core.common.getCurrentUserID()], inviter);
  }

  private answer(
    actionType: number,
    options: AnswerOptions,
    inviteeList: readonly string[],
    to: string,
  ): BuiltSignal {
    const { inviteID, data = "" } = options;
    const { groupID, inviter } = this.getInvitation(inviteID);
    return this.build(to, options, {
      businessID: SIGNAL_BUSINESS_ID,
      timeout: 0,
      data,
      inviteID,
      groupID,
      actionType,
      inviter,
      inviteeList,
    });
  }

  private build(to: string, options: SignalOptions, signalingData: SignalingData): BuiltSignal {
    const { OuterConstant: types, message } = this.core;
    const { groupID, inviteID } = signalingData;
    const signaling = message.messageFactory.createCustomMessage({
      to: groupID || to,
      conversationType: groupID ? types.CONV_GROUP : types.CONV_C2C,
      priority: "High",
      payload: { data: JSON.stringify(signalingData) },
    })!;
    const isHidden = isHiddenFromChat(signalingData);
    return {
      signaling,
      signalingData,
      signalingExtensionOptions: {
        // Whoever wasn't meant to find the invitation later shouldn't find its answer either.
        onlineUserOnly:
          options.onlineUserOnly || this.store.getSignaling(inviteID)?.signaling._onlineOnlyFlag,
        offlinePushInfo: options.offlinePushInfo,
        messageControlInfo: {
          excludedFromContentModeration: true,
          excludedFromUnreadCount: isHidden,
          excludedFromLastMessage: isHidden,
        },
        isDroppedOnFailure: true,
      },
    };
  }

  private getInvitation(inviteID: string): OpenInvitation {
    return this.store.getSignaling(inviteID)!;
  }
}

/**
 * That it was a call, and of which kind. The rest of an invitation's text is its sender's: nobody repeats it in this
 * user's name.
 */
function describeUnanswered({ data, inviter }: OpenInvitation): string {
  const call = readCall(data);
  const isHidden = isHiddenFromChat({ data, actionType: SignalingActionType.INVITE_TIMEOUT });
  if (!call?.command || !isInvitation(call)) return isHidden ? HIDING_WORD : "";

  const { command, callId } = call;
  // Others in the call know it by its ID.
  const mediaType = command === "videoCall" ? 2 : 1;
  return writeCall({ command, callId, mediaType, starter: inviter, isHidden });
}

function isHiddenFromChat({
  data,
  actionType,
}: Pick<SignalingData, "data" | "actionType">): boolean {
  const isTimeout = actionType === SignalingActionType.INVITE_TIMEOUT;
  const words = isTimeout ? [...HIDING_WORDS, TIMEOUT_HIDING_WORD] : HIDING_WORDS;
  return words.some((word) => data.includes(word));
}

/** A random UUID. The platform's own function for it is missing on pages that aren't secure. */
function createInviteID(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = (bytes[6] & 0x0f) | 0x40;
  bytes[8] = (bytes[8] & 0x3f) | 0x80;
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}

function numberFrom(text: string): number {
  return Array.from(text).reduce(
    (number, character) => (number * 31 + character.codePointAt(0)!) % NUMBER_RANGE,
    0,
  );
}
