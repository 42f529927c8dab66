/*
 * Turns a message and its send options into request bodies, sends them, and reduces the service's
 * answers to small records. `sendMessage` chooses the command by the type of conversation, and the
 * builder for that type makes the body from options that `createMessagePackOptions` has put in
 * order. Changing a message has one function for one-to-one chats and one for groups, with a
 * common reading of the answer. Results are returned and not written to the message, so the caller
 * has to apply them.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import {
  MAX_CHOSEN_RECEIVERS,
  type Flag,
  type ModifyMessageAnswer,
  type SendC2cMessageRequest,
  type SendControlOption,
  type SendGroupMessageRequest,
  type SendMessageAnswer,
} from "../protocol/index.ts";
import type { ChatMessage, MessageControlInfo } from "./chat-message.ts";
import { createOfflinePushInfo, type OfflinePushOptions } from "./offline-push.ts";
import { type ElementList, parseServerPushMessageElement } from "./parsing/elements.ts";

/**
 * Only the first three options and `webhookInfo` shape the request. `isDroppedOnFailure` and
 * `after` concern the steps around it and never reach the service.
 */
export interface SendMessageOptions {
  /** Delivered to whoever is online now, and kept nowhere. */
  readonly onlineUserOnly?: boolean;
  readonly offlinePushInfo?: OfflinePushOptions;
  readonly messageControlInfo?: MessageControlInfo;
  /** For what makes no sense later: when it can't be sent, it isn't kept to be sent again. */
  readonly isDroppedOnFailure?: boolean;
  /** It leaves when this has settled; its file is uploaded meanwhile. */
  readonly after?: Promise<unknown>;
  readonly webhookInfo?: {
    readonly disableCloudMessagePreHook?: boolean;
    readonly disableCloudMessagePostHook?: boolean;
  };
}

/** What the service says of a message that it has taken. */
export interface SentMessage {
  readonly time: number;
  /** Of the one-to-one messages of one second. */
  readonly order?: number;
  /**
   * A group's message takes this number over. A one-to-one message keeps the sequence that it was
   * created with.
   */
  readonly sequence: number;
  readonly messageDropReason?: string;
  /**
   * Left unset by `sendMessage` below; a plug-in's own send protocol can supply it.
   */
  readonly streamMessageID?: string;
}

/**
 * The content as the service holds it after a change, with the version that the next change must
 * name.
 */
export interface ModifiedContent {
  readonly elements: ElementList | null;
  readonly messageVersion: number;
  readonly cloudCustomData: string;
}

/** Null when the service has answered without a body. */
export async function sendMessage(
  message: ChatMessage,
  options: SendMessageOptions = {},
): Promise<SentMessage | null> {
  // Whatever is not one-to-one takes the group's way, so other types, such as the system
  // conversation, have to be turned away before this call.
  const answer: SendMessageAnswer | undefined =
    message.conversationType === TYPES.CONV_C2C
      ? await buildAndSendPacket({
          servcmd: "openim.sendmsg",
          data: buildC2cRequest(message, options),
        })
      : await buildAndSendPacket({
          servcmd: "group_open_http_svc.send_group_msg",
          data: buildGroupRequest(message, options),
        });
  // A refusal rejects and passes through to the caller, but a missing answer ends up here. The
  // caller must not take null for success.
  if (!answer) return null;

  return {
    time: answer.MsgTime,
    order: answer.MsgOrder,
    sequence: answer.MsgSeq,
    messageDropReason: answer.MsgDropReason,
  };
}

/**
 * Settles the defaults that both builders share. Custom data that is not a string is sent as an
 * empty string.
 */
export function createMessagePackOptions(message: ChatMessage, options: SendMessageOptions = {}) {
  const { onlineUserOnly = false, offlinePushInfo, messageControlInfo } = options;
  // A one-to-one message for online users must not cause a push, whatever the caller asked for:
  // `disablePush` comes after the spread and so wins. A group's message keeps its push options
  // even when it is for online users only.
  const isSilent = onlineUserOnly && message.conversationType === TYPES.CONV_C2C;
  return {
    onlineUserOnly,
    cloudCustomData: typeof message.cloudCustomData === "string" ? message.cloudCustomData : "",
    messageControlInfo: listControls(messageControlInfo),
    offlinePushInfo: isSilent ? { ...offlinePushInfo, disablePush: true } : offlinePushInfo,
  };
}

/** The hooks of the application's own service that a message passes by. */
export function generateForbidCallbackControl({ webhookInfo }: SendMessageOptions = {}):
  | string[]
  | undefined {
  // Only a literal `true` switches a hook off. With none switched off, the result is undefined and
  // not an empty list.
  const hooks: string[] = [];
  if (webhookInfo?.disableCloudMessagePreHook === true) hooks.push("ForbidBeforeSendMsgCallback");
  if (webhookInfo?.disableCloudMessagePostHook === true) hooks.push("ForbidAfterSendMsgCallback");
  return hooks.length > 0 ? hooks : undefined;
}

/**
 * The service gets both accounts, the sequence, the random number and the time to find the message
 * by, so these must still be as they were after sending. A message that was never changed has no
 * version and is sent with 0.
 */
export async function modifyC2CMessage(message: ChatMessage): Promise<ModifiedContent | null> {
  const answer = await buildAndSendPacket({
    servcmd: "openim.modify_c2c_msg",
    data: {
      From_Account: message.from ?? "",
      To_Account: message.to ?? "",
      MsgVersion: message.version || 0,
      MsgSeq: message.sequence,
      MsgRandom: message.random,
      MsgTime: message.time,
      MsgType: message.type,
      MsgBody: message.transformElementsToServerFormat() ?? undefined,
      CloudCustomData: message.cloudCustomData,
    },
  });
  return parseModifiedContent(answer);
}

/**
 * The group and the sequence are enough to find the message here. The service assigns that
 * sequence on sending, so the message must have been sent before it can be changed.
 */
export async function modifyGroupMessage(message: ChatMessage): Promise<ModifiedContent | null> {
  const answer = await buildAndSendPacket({
    servcmd: "openim.modify_group_msg",
    data: {
      GroupId: message.to ?? "",
      MsgVersion: message.version || 0,
      MsgSeq: message.sequence,
      MsgBody: message.transformElementsToServerFormat() ?? undefined,
      CloudCustomData: message.cloudCustomData,
    },
  });
  return parseModifiedContent(answer);
}

export function buildC2cRequest(
  message: ChatMessage,
  options: SendMessageOptions,
): SendC2cMessageRequest {
  const { onlineUserOnly, messageControlInfo, ...pack } = createMessagePackOptions(
    message,
    options,
  );
  // For online users only, the body has `MsgLifeTime` 0 and no `SendMsgControl`. Otherwise the
  // lifetime stays undefined and the control list is present, even if empty. The sender is the
  // current user, whatever `message.from` says.
  return {
    From_Account: getCurrentUserID(),
    To_Account: message.to ?? "",
    MsgBody: message.transformElementsToServerFormat() ?? [],
    CloudCustomData: pack.cloudCustomData,
    MsgSeq: message.sequence,
    MsgRandom: message.random,
    MsgLifeTime: onlineUserOnly ? 0 : undefined,
    From_AccountNick: message.nick,
    From_AccountHeadurl: message.avatar,
    SendMsgControl: onlineUserOnly ? undefined : messageControlInfo,
    MsgClientTime: message.clientTime,
    IsNeedReadReceipt: toFlag(message.needReadReceipt),
    SupportMessageExtension: toFlag(message.isSupportExtension),
    IsRelayMsg: toFlag(message._relayFlag),
    CustomModerationConfigID: message._cmConfigID,
    OfflinePushInfo: createOfflinePushInfo(pack.offlinePushInfo),
    ForbidCallbackControl: generateForbidCallbackControl(options),
    InnerSdkCustomData: createQuoteData(message),
  };
}

export function buildGroupRequest(
  message: ChatMessage,
  options: SendMessageOptions,
): SendGroupMessageRequest {
  const { onlineUserOnly, messageControlInfo, ...pack } = createMessagePackOptions(
    message,
    options,
  );
  // Unlike the one-to-one body, this one marks online delivery with a flag that is there in both
  // cases, 0 or 1. The message's own number goes as `ClientSeq`, because the sequence proper comes
  // back with the answer.
  return {
    From_Account: getCurrentUserID(),
    GroupId: message.to ?? "",
    MsgBody: message.transformElementsToServerFormat() ?? [],
    CloudCustomData: pack.cloudCustomData,
    Random: message.random,
    MsgPriority: message.priority,
    ClientSeq: message.clientSequence,
    GroupAtInfo: [...message._groupAtInfoList],
    OnlineOnlyFlag: toFlag(onlineUserOnly),
    MsgClientTime: message.clientTime,
    OfflinePushInfo: createOfflinePushInfo(pack.offlinePushInfo),
    SendMsgControl: onlineUserOnly ? undefined : messageControlInfo,
    NeedReadReceipt: toFlag(message.needReadReceipt),
    To_Account: limitReceivers(message._receiverList),
    SupportMessageExtension: toFlag(message.isSupportExtension),
    IsRelayMsg: toFlag(message._relayFlag),
    CustomModerationConfigID: message._cmConfigID,
    ForbidCallbackControl: generateForbidCallbackControl(options),
    InnerSdkCustomData: createQuoteData(message),
  };
}

/**
 * Without any control the result is an empty list. Excluding a message from the unread count and
 * from the last message gives `["NoUnread", "NoLastMsg"]`; truthy values other than `true` are
 * ignored.
 */
function listControls(control: MessageControlInfo | undefined): SendControlOption[] {
  const controls: SendControlOption[] = [];
  if (control?.excludedFromUnreadCount === true) controls.push("NoUnread");
  if (control?.excludedFromLastMessage === true) controls.push("NoLastMsg");
  if (control?.excludedFromContentModeration === true) controls.push("NoMsgCheck");
  return controls;
}

/**
 * An empty list counts as no choice of receivers. One that is too long is cut with a warning
 * instead of being refused: of 60 names the first 50 go out, and the other members are not
 * addressed.
 */
function limitReceivers(receivers: readonly string[] | undefined): string[] | undefined {
  if (!Array.isArray(receivers) || receivers.length === 0) return undefined;

  if (receivers.length > MAX_CHOSEN_RECEIVERS) console.warn("ReceiverListLimit");
  return receivers.slice(0, MAX_CHOSEN_RECEIVERS);
}

/**
 * The quote travels as a JSON string in which `msgID` is called `messageID`. Other fields of
 * `quoteInfo` are left behind.
 */
function createQuoteData({ quoteInfo }: ChatMessage): string | undefined {
  if (!quoteInfo) return undefined;

  const { msgID: messageID, messageSequence, messageTime } = quoteInfo;
  return JSON.stringify({ businessQuote: { messageID, messageSequence, messageTime } });
}

/**
 * Null means that the service has not answered. `elements` can also be null within an answer, so a
 * caller has to check both.
 */
function parseModifiedContent(answer: ModifyMessageAnswer | undefined): ModifiedContent | null {
  if (!answer) return null;

  return {
    elements: parseServerPushMessageElement(answer.MsgBody),
    messageVersion: answer.MsgVersion,
    cloudCustomData: answer.CloudCustomData,
  };
}

function toFlag(isOn: boolean): Flag {
  return isOn ? 1 : 0;
}
