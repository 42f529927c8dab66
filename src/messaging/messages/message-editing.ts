/*
 * Sends the changed payload or custom data of a message to the service, and carries the answer
 * into what this client keeps. The message's element is rebuilt from its payload first, then the
 * request goes out, and only the service's answer is applied and announced as an inner event. If
 * the service refuses with the conflict code, the present message is fetched, its content is
 * applied in the same way, and it travels to the caller inside the error.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { EDITABLE_TYPES, type ErrorCode } from "../protocol/index.ts";
import type { ChatResponse, FailedRequest } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { modifyC2CMessage, modifyGroupMessage, type ModifiedContent } from "./message-requests.ts";
import { applyModification } from "./receiving/received-news.ts";
import { refuseUnstored } from "./unstored-messages.ts";

/**
 * ErrorCode is imported as a type only, so its value can't be read at run time. The check makes
 * the compiler complain if this number and the declared one ever differ.
 */
const ANOTHER_VERSION = 2480 satisfies typeof ErrorCode.MODIFICATION_CONFLICT;
/** One to one, messages are found by their second. */
const PAGE_SIZE = 20;

/** Takes a message whose payload or custom data the caller has changed. */
export async function modifyMessage(
  message: ChatMessage,
): Promise<ChatResponse<{ message: ChatMessage }>> {
  // Comes before the request, which is given the message itself and should find an element that
  // fits the new payload.
  takeEditedPayload(message);
  const localMessage = applyContent(message, await requestChange(message));
  // Sent even if nothing was found to change locally: the list is then empty.
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.MESSAGE_MODIFIED, {
    conversationID: message.conversationID ?? "",
    messageList: localMessage ? [localMessage] : [],
  });
  return answerWithLog({ message }, `to:${message.to}`);
}

function applyContent(
  { conversationID, from, to, time, random, sequence, clientTime }: ChatMessage,
  content: ModifiedContent,
): ChatMessage | null {
  // The content is spread after the identity, so for a name that both have, the content's value
  // counts.
  const identity = { from: from ?? "", to, time, random, sequence, clientTime };
  return applyModification(conversationID ?? "", { ...identity, ...content });
}

/**
 * The new payload may even be that of another type: a text can become a custom message. Of a message whose content
 * can't be edited only the custom data goes to the service.
 */
function takeEditedPayload(message: ChatMessage): void {
  const elements = message.getElements();
  const ElementClass = ChatCore.message.messageFactory.getElementClass(message.type);
  if (!elements?.length || !ElementClass || !EDITABLE_TYPES.includes(message.type)) return;

  // Only the first element is replaced; further ones stay as they are.
  elements[0] = new ElementClass(message.payload as never);
  message.setElement(elements);
}

async function requestChange(message: ChatMessage): Promise<ModifiedContent> {
  const { conversationType, to } = message;
  const functionName = "modifyMessage";
  const moreMessage = `to:${to}`;
  // Checked outside the try block, so this error reaches the caller as it is, without passing
  // through toChatError.
  if (conversationType !== TYPES.CONV_C2C && conversationType !== TYPES.CONV_GROUP) {
    const code = ERROR_CODE.MSG_INVALID_CONV_TYPE;
    throw new ChatError({ functionName, code, moreMessage });
  }

  let content: ModifiedContent | null;
  try {
    // Inside the try block, so that whatever it throws is reported under this function's name too.
    refuseUnstored(message);
    content = await (conversationType === TYPES.CONV_C2C ? modifyC2CMessage : modifyGroupMessage)(
      message,
    );
  } catch (error) {
    const isOutdated = (error as FailedRequest).errorCode === ANOTHER_VERSION;
    // fetchPresent catches its own failures, so the conflict is still what gets thrown, at worst
    // with an undefined message. Other errors carry no data.
    const data = isOutdated ? { message: await fetchPresent(message) } : undefined;
    throw toChatError(functionName, error, { moreMessage, data });
  }
  if (content) return content;

  const text = "The service has not said whether it changed the message";
  throw new ChatError({ functionName, message: text, moreMessage });
}

/** Somebody else was faster. Whoever is refused sees what the message says now, and may change that. */
async function fetchPresent(message: ChatMessage): Promise<ChatMessage | undefined> {
  const { ID, sequence, time, conversationType } = message;
  const conversationID = message.conversationID ?? "";
  const { messageHistory } = ChatCore.message;
  try {
    // A group message is asked for by its own sequence, so one is enough. One to one there is only
    // the time to go by, which several messages can share; hence a page, searched by ID below.
    const page = await (conversationType === TYPES.CONV_C2C
      ? messageHistory.getC2CRoamingMessagesByAnchor({ conversationID, time, count: PAGE_SIZE })
      : messageHistory.getGroupRoamingMessagesByAnchor({
          conversationID,
          count: 1,
          messageSequenceList: [sequence],
        }));
    const present = page?.messageList.find((found) => found.ID === ID);
    if (!present) return undefined;

    const { version: messageVersion, cloudCustomData } = present;
    const elements = present.getElements() ?? [];
    // Although the change was refused, the newer content and its version are applied here, under
    // the identity of the message that the caller passed.
    applyContent(message, { elements, messageVersion, cloudCustomData });
    return present;
  } catch (error) {
    ChatCore.ssoLog.warn("modifyMessage", `The present message is unknown: ${String(error)}`);
    return undefined;
  }
}
