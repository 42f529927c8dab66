import type { Flag, MessageElement, SendControlOption } from "#messaging/protocol";
import {
  isAnything,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
  type Check,
} from "../request-checks.ts";

const MAX_ELEMENTS = 100;

const isElementList = isListOf<MessageElement>(
  isRecordOf({ MsgType: isText, MsgContent: isAnything }),
  MAX_ELEMENTS,
);

/** A message needs at least one element, else clients drop it. */
export const isMessageBody: Check<MessageElement[]> = (value): value is MessageElement[] =>
  isElementList(value) && value.length > 0;

/** The fields that one-to-one and group messages are sent with alike. */
export const SEND_CHECKS = {
  MsgBody: isMessageBody,
  CloudCustomData: isOptional(isText),
  InnerSdkCustomData: isOptional(isText),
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

/** What a new message of either kind takes from its request. */
export function sentContent(request: SendFields) {
  const { SendMsgControl: control = [] } = request;
  return {
    clientTime: request.MsgClientTime,
    body: JSON.stringify(request.MsgBody),
    cloudData: request.CloudCustomData ?? "",
    quoteData: request.InnerSdkCustomData ?? "",
    version: 0,
    countsAsUnread: flag(!control.includes("NoUnread")),
    countsAsLast: flag(!control.includes("NoLastMsg")),
    supportsExtension: flag(request.SupportMessageExtension === 1),
    receiptAt: null,
    revokedPosition: null,
    revoker: null,
    revokeReason: null,
  };
}

export function flag(isSet: boolean): Flag {
  return isSet ? 1 : 0;
}
