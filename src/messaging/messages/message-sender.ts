/*
 * Checks an outgoing message, sends it through the protocol registered for its type or the default
 * request, and writes the outcome onto the same message object. The send operation remembers the
 * message's random, may wait for an earlier promise, and then either settles the service's answer
 * or throws the ChatError made from the failure. Both paths work on the shared messageDataHandler,
 * and a settled message is usually announced through the inner events as well. The current user ID
 * is compared across the awaits, because another user may have logged in meanwhile.
 */
import { ApiManager, registerApi } from "../core/api/api-registry.ts";
import { ChatCore } from "../core/client-hub.ts";
import { QUALITY_METRICS, SEND_MESSAGE_STAT } from "../core/constants/internal-constants.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { isCommunity, isTopic } from "../core/shared/conversation-ids.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import type { ChatResponse, GroupProfile } from "../records.ts";
import { ChatMessage } from "./chat-message.ts";
import { sendMessage, type SendMessageOptions, type SentMessage } from "./message-requests.ts";
import { renameOwnMessages } from "./receiving/received-news.ts";

type SendProtocol = (
  message: ChatMessage,
  options: SendMessageOptions,
) => Promise<SentMessage | null | undefined>;

export interface SendResult {
  message: ChatMessage;
  /** Of a stream message alone. */
  streamMessageID?: string;
}

/** Plug-ins upload or shorten the content of these first and then hand the message to the sender. */
const TYPES_PREPARED_BY_PLUGINS: readonly unknown[] = [
  TYPES.MSG_AUDIO,
  TYPES.MSG_FILE,
  TYPES.MSG_IMAGE,
  TYPES.MSG_VIDEO,
  TYPES.MSG_MERGER,
];

/**
 * A failure with one of these codes marks the message as hasRiskContent. Neither code lies in a
 * REFUSED_FOR_GOOD range, so such a message can still be kept in the local store.
 */
const RISKY_CONTENT_CODES: readonly unknown[] = [80001, 80004];

/** With these codes, first and last of each range, the service says that it will never take the message. */
const REFUSED_FOR_GOOD = [
  [10100, 10200],
  [120001, 130000],
] as const;

/** Sends messages of every kind and settles what becomes of them. */
export class MessageSender {
  /**
   * Keyed by message type. Registering a type again replaces its earlier function, and a type
   * without an entry falls back to the imported sendMessage request.
   */
  private readonly sendProtocols = new Map<string, SendProtocol>();

  init(): void {
    registerApi({
      apiName: "sendMessage",
      context: this,
      // Returns false for the types that plug-ins prepare. A missing message has the type
      // undefined, which is not in the list, so the matcher returns true for it.
      matcher: ([message]) =>
        !TYPES_PREPARED_BY_PLUGINS.includes((message as ChatMessage | undefined)?.type),
    });
  }

  /** Messages of the type go out through this function in place of the usual request. */
  registerSendProtocol(type: string, request: SendProtocol, context?: unknown): void {
    // The function is later called without a receiver, so its context has to be bound here.
    this.sendProtocols.set(type, request.bind(context));
  }

  /**
   * An invalid message is rejected before anything is counted or remembered, and its status stays
   * as it was. Every failure after that, from the wait to the request, goes through failMessage
   * and rejects with the ChatError it returns.
   */
  async sendMessage(
    message: ChatMessage,
    options: SendMessageOptions = {},
  ): Promise<ChatResponse<SendResult>> {
    checkMessage(message);
    emitQualitySample(SEND_MESSAGE_STAT.TOTAL_COUNT, message);
    // This happens before the request goes out; failMessage takes the random out again when the
    // sending fails.
    ChatCore.message.messageDataHandler.addRandomOfSentMessage(message.random);

    const startTs = Date.now();
    // Read before the first await, so that the catch block can tell whether the user has changed
    // since.
    const sender = getCurrentUserID();
    let answer: SentMessage;
    try {
      // The wait stands inside the try, so a change of user during it fails the message like any
      // other error. The cost sample counts from startTs and therefore includes this wait.
      if (options.after) await waitAsSameUser(options.after);
      answer = await this.request(message, options);
    } catch (error) {
      // Whoever has logged in since must not find the message among the own ones.
      const canKeep =
        getCurrentUserID() === sender &&
        !isOnlineOnly(message, options) &&
        !options.isDroppedOnFailure;
      throw failMessage(message, error, canKeep);
    }
    emitQualitySample(SEND_MESSAGE_STAT.SUCCESS_COUNT, message);
    emitQualitySample(SEND_MESSAGE_STAT.SEND_COST, message, { startTs });
    // Runs outside the try: failMessage deals only with errors from the wait, the group check and
    // the request.
    settleMessage(message, answer, options);

    const data: SendResult = { message };
    if (message.type === TYPES.MSG_STREAM) data.streamMessageID = answer.streamMessageID;
    return { code: 0, data };
  }

  /**
   * Group messages must pass checkGroup first, one-to-one messages go straight out, and any other
   * conversation type throws before anything is sent.
   */
  private async request(message: ChatMessage, options: SendMessageOptions): Promise<SentMessage> {
    if (message.conversationType === TYPES.CONV_GROUP) await checkGroup(message);
    else if (message.conversationType !== TYPES.CONV_C2C) {
      throw new ChatError({
        code: ERROR_CODE.MSG_INVALID_CONV_TYPE,
        message: `Nothing can be sent to a conversation of type ${message.conversationType}`,
      });
    }

    const answer = await (this.sendProtocols.get(message.type) ?? sendMessage)(message, options);
    // A protocol may resolve to null or undefined. That counts as a failure, so the message ends
    // in failMessage and is not taken for sent.
    if (answer) return answer;

    throw new ChatError({
      code: ERROR_CODE.MSG_SEND_FAIL,
      message: "The service has not said whether it took the message",
    });
  }
}

/** What one user has sent must not leave in the name of the next. */
async function waitAsSameUser(earlier: Promise<unknown>): Promise<void> {
  const sender = getCurrentUserID();
  // allSettled does not reject, so a failure of the earlier operation does not stop this message;
  // only a change of user does.
  await Promise.allSettled([earlier]);
  if (getCurrentUserID() !== sender) throw new ChatError({ code: ERROR_CODE.USER_NOT_LOGGED_IN });
}

function checkMessage(message: ChatMessage): void {
  const functionName = "sendMessage";
  // A plain object with the same fields is not enough, because validateBeforeSend is called on the
  // instance next.
  if (!(message instanceof ChatMessage)) {
    throw new ChatError({ functionName, code: ERROR_CODE.MSG_INSTANCE_REQUIRED });
  }

  const { isValid, error } = message.validateBeforeSend();
  if (!isValid) throw new ChatError({ functionName, code: error?.code, message: error?.message });
}

/** The service would take a message to a group that only has topics, or to a live group that is not joined. */
async function checkGroup({ to: target = "" }: ChatMessage): Promise<void> {
  const { groupStore } = ChatCore.appStore;
  if (isCommunity({ groupID: target }) && groupStore.getGroup(target)?.isSupportTopic) {
    throw new ChatError({ code: ERROR_CODE.MSG_SEND_GRP_WITH_TOPIC_FAIL });
  }

  // For a topic, the lookup and the query below need the ID of the group it belongs to.
  const groupID = getGroupID(target);
  const { getGroupProfile } = ApiManager.getInstance().getApiMap() as GroupOperations;
  // A group in the store needs no query, and without getGroupProfile the message goes out
  // unchecked. If the query below fails, its error stops the sending too.
  if (groupStore.getGroup(groupID) || !getGroupProfile) return;

  const { group } = (await getGroupProfile({ groupID })).data;
  // Only groups absent from the store get this far, so a live group found here counts as not
  // joined.
  if (group.type === TYPES.GRP_AVCHATROOM) {
    throw new ChatError({ code: ERROR_CODE.MSG_SEND_FAIL_NOT_IN_AV });
  }
}

/** There only when the Group plug-in is installed. */
interface GroupOperations {
  getGroupProfile?(options: { groupID: string }): Promise<ChatResponse<{ group: GroupProfile }>>;
}

/**
 * Gives the part of a topic ID before the first topic prefix; any other target comes back
 * unchanged.
 */
function getGroupID(target: string): string {
  return isTopic(target) ? target.split(TYPES.GROUP_ID_PREFIX.TOPIC)[0] : target;
}

function settleMessage(
  message: ChatMessage,
  { time, order = 0, sequence, messageDropReason }: SentMessage,
  options: SendMessageOptions,
): void {
  const { messageDataHandler } = ChatCore.message;
  renameOwnMessages(message);
  if (messageDropReason) {
    const { from, to } = message;
    ChatCore.ssoLog.warn(
      "messageDropReason",
      `from:${from} to:${to} sequence:${sequence} messageDropReason:${messageDropReason}`,
    );
  }

  message.status = "success";
  message.time = time;
  message._order = order;
  // A one-to-one message keeps the sequence it already has.
  if (message.conversationType === TYPES.CONV_GROUP) message.sequence = sequence;
  if (options.onlineUserOnly) message._onlineOnlyFlag = true;
  // A one-to-one message for online users only ends here, neither stored nor announced. A group
  // message with the same option carries the flag but goes on.
  if (isOnlineOnly(message, options)) return;

  const isNewest = messageDataHandler.storeSentMessage(message);
  const { excludedFromLastMessage, excludedFromUnreadCount } = options.messageControlInfo ?? {};
  // Both flags must be set before announceMessage, which reads the first to choose the last
  // message. Anything but true leaves them as they were.
  if (excludedFromLastMessage === true) message._isExcludedFromLastMessage = true;
  if (excludedFromUnreadCount === true) message._isExcludedFromUnreadCount = true;
  announceMessage(message, isNewest);
}

/**
 * Reports the message to the conversation list. The message becomes its last message only if it is
 * the newest and not excluded; otherwise an empty text is passed in that place.
 */
function announceMessage(message: ChatMessage, isNewest: boolean): void {
  const { conversationType: type } = message;
  const conversationID = message.conversationID ?? "";
  const lastMessage = message._isExcludedFromLastMessage || !isNewest ? "" : message;
  ChatCore.notificationCenter.emitInnerEvent(
    isTopic(conversationID) ? InnerEvent.TOPIC_NEW_MESSAGE : InnerEvent.NEW_MESSAGE,
    {
      result: {
        conversationUpdateFieldList: [
          { conversationID, type, message, lastMessage, unreadCount: 0 },
        ],
      },
    },
  );
  if (isNewest) return;

  // When the message is not the newest, the conversation store gets the whole local list to work
  // from.
  const held = ChatCore.message.messageDataHandler.getLocalMessageList(conversationID);
  ChatCore.appStore.conversationStore.showMissedMessages(conversationID, held);
}

/**
 * Returns the error instead of throwing it, so the caller decides how to end. The message travels
 * in the error's data, with its status already set to "fail".
 */
function failMessage(message: ChatMessage, error: unknown, canKeep: boolean): ChatError {
  const { messageDataHandler } = ChatCore.message;
  const { from, to, type } = message;
  const failure = toChatError("sendMessage", error, {
    data: { message },
    moreMessage: `type:${type} from:${from} to:${to}`,
    replacement1: from ?? "",
    replacement2: getGroupID(to ?? ""),
  });
  message.status = "fail";
  messageDataHandler.removeRandomOfSentMessage(message.random);
  if (RISKY_CONTENT_CODES.includes(failure.code)) message.hasRiskContent = true;
  // With canKeep true, code 10150 falls into the first refused range and the message is not
  // stored, while 80001 lies outside both ranges and it is.
  if (canKeep && !isRefusedForGood(failure.code)) {
    messageDataHandler.storeConversationMessage(message);
  }
  emitQualitySample(SEND_MESSAGE_STAT.FAILED_COUNT, message, { error });
  return failure;
}

/**
 * Both ends of a range belong to it: 10100 and 10200 are refused, 10201 is not. A missing code
 * counts as 0, which lies in neither range.
 */
function isRefusedForGood(code = 0): boolean {
  return REFUSED_FOR_GOOD.some(([first, last]) => code >= first && code <= last);
}

/** A group keeps even those messages among its own that only the members online now receive. */
function isOnlineOnly(message: ChatMessage, { onlineUserOnly }: SendMessageOptions): boolean {
  return onlineUserOnly === true && message.conversationType === TYPES.CONV_C2C;
}

/**
 * The details add what one kind of sample needs, such as startTs for the cost or the error for a
 * failure.
 */
function emitQualitySample(name: string, message: ChatMessage, details?: object): void {
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.QUALITY_STAT, {
    label: QUALITY_METRICS.MESSAGE_SEND_SUCCESS_RATE,
    data: { name, message, ...details },
  });
}
