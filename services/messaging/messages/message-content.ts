import {
  ErrorCode,
  isSystemElement,
  MAX_MESSAGE_BYTES,
  type Flag,
  type MessageElement,
  type SendControlOption,
} from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";
import {
  isAnything,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
  type Check,
} from "../../requests/request-checks.ts";
import { stepOfCallIn } from "./invitations.ts";

const MAX_ELEMENTS = 100;

const MAX_ATTACHED_LENGTH = 64 * 1024;

const isSentType: Check<string> = (value): value is string =>
  isText(value) && !isSystemElement(value);

const isElementList = isListOf<MessageElement>(
  isRecordOf({ MsgType: isSentType, MsgContent: isAnything }),
  MAX_ELEMENTS,
);

/** A message needs at least one element, else clients drop it. */
export const isMessageBody: Check<MessageElement[]> = (value): value is MessageElement[] =>
  isElementList(value) && value.length > 0;

/** Data that clients attach to a message, such as the list of its replies. */
export const isAttachedData: Check<string> = (value): value is string =>
  isText(value) && value.length <= MAX_ATTACHED_LENGTH;

/** The fields that one-to-one and group messages are sent with alike. */
export const SEND_CHECKS = {
  MsgBody: isMessageBody,
  CloudCustomData: isOptional(isAttachedData),
  InnerSdkCustomData: isOptional(isAttachedData),
  MsgClientTime: isWholeNumber,
  SendMsgControl: isOptional(
    isListOf(isOneOf<SendControlOption>("NoUnread", "NoLastMsg", "NoMsgCheck")),
  ),
  SupportMessageExtension: isOptional(isWholeNumber),
};

interface SendFields {
  readonly MsgBody: MessageElement[];
  readonly CloudCustomData?: string;
  readonly InnerSdkCustomData?: string;
  readonly MsgClientTime: number;
  readonly SendMsgControl?: SendControlOption[];
  readonly SupportMessageExtension?: number;
}

/** What a new message of either kind takes from its request, but for the attached data. */
export function sentContent(request: SendFields) {
  const { SendMsgControl: control = [] } = request;
  const isQuiet = control.includes("NoUnread");
  const isLast = !control.includes("NoLastMsg");
  return {
    clientTime: request.MsgClientTime,
    body: bodyText(request.MsgBody),
    quoteData: request.InnerSdkCustomData ?? "",
    version: 0,
    // Pages take some of these lines as read when nothing else is unread, so each of them counts unless it is hidden.
    countsAsUnread: flag(!isQuiet || (isLast && stepOfCallIn(request.MsgBody) !== "")),
    countsAsLast: flag(isLast),
    supportsExtension: flag(request.SupportMessageExtension === 1),
    receiptAt: null,
    revokedPosition: null,
    revoker: null,
    revokeReason: null,
  };
}

/** Elements as they are stored. */
export function bodyText(elements: readonly MessageElement[]): string {
  const text = JSON.stringify(elements);
  if (Buffer.byteLength(text) > MAX_MESSAGE_BYTES) throw new Refusal(ErrorCode.MESSAGE_TOO_LONG);
  return text;
}

export function flag(isSet: boolean): Flag {
  return isSet ? 1 : 0;
}
