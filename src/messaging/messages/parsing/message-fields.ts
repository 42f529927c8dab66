import { readNumber, readText } from "#common";

import { ChatCore } from "../../core/client-hub.ts";
import type { Revoker, SendControl } from "../../protocol/index.ts";
import type { QuoteInfo, RevokerInfo } from "../../records.ts";
import type { MessageControlInfo } from "../chat-message.ts";

/** The parts that one-to-one and group messages have in common. Nearly all messages come without them. */

export function parseControlInfo(control: SendControl | undefined): MessageControlInfo | undefined {
  return (
    control && {
      excludedFromLastMessage: control.NoLastMsg === 1,
      excludedFromUnreadCount: control.NoUnread === 1,
    }
  );
}

export function parseRevokerInfo(revoker: Revoker | undefined): RevokerInfo | undefined {
  return (
    revoker && {
      reason: revoker.Reason,
      revoker: revoker.Revoker_Account,
      userID: revoker.Revoker_Account,
      revokerFromUin: revoker.Revoker_FromUin,
    }
  );
}

/** The quoted message travels as JSON text among data that is not meant for the application. */
export function parseQuoteInfo(innerData: unknown): QuoteInfo | undefined {
  if (typeof innerData !== "string" || innerData === "") return undefined;

  try {
    const { messageID, messageTime, messageSequence } = JSON.parse(innerData).businessQuote;
    return {
      msgID: readText(messageID),
      messageTime: readNumber(messageTime) ?? 0,
      messageSequence: readNumber(messageSequence) ?? 0,
    };
  } catch (error) {
    ChatCore.ssoLog.debug("_parseServerQuoteInfo", String(error));
    return undefined;
  }
}
