/*
 * Maps a received one-to-one record to the options from which a message is created. It reads the
 * fields itself and leaves control data, quotes, revoker and body to the parsers shared with group
 * messages. The main decision is which account is the sender, since copies of own messages arrive
 * with the two reversed.
 */
import { readNumber } from "#common";

import { TYPES } from "../../core/constants/public-types.ts";
import type { C2cMessageRecord } from "../../protocol/index.ts";
import type { MessageOptions } from "../chat-message.ts";
import { parseServerPushMessageElement } from "./elements.ts";
import { parseControlInfo, parseQuoteInfo, parseRevokerInfo } from "./message-fields.ts";
import { readSharedText } from "./wire-values.ts";

/** What a received one-to-one message is made from; the message factory takes it as it is. */
export function parseServerPushMessage(message: C2cMessageRecord): MessageOptions {
  // In the copy for the sender's other instances the two accounts have changed places.
  const isOwnCopy = message.IsSyncMsg === 1;
  // With From_Account "bob", To_Account "me" and IsSyncMsg 1, the result is from "me" to "bob".
  // The flow is "in" even then. A MsgLifeTime of 0 means online only, while a missing one does
  // not, because undefined is not equal to 0.
  return {
    conversationType: TYPES.CONV_C2C,
    flow: "in",
    from: readSharedText(isOwnCopy ? message.To_Account : message.From_Account),
    to: readSharedText(isOwnCopy ? message.From_Account : message.To_Account),
    nick: readSharedText(message.From_AccountNick),
    avatar: readSharedText(message.From_AccountHeadurl),
    tinyID: readSharedText(message.TinyId),
    time: readNumber(message.MsgTimeStamp),
    order: readNumber(message.MsgOrder),
    clientTime: readNumber(message.MsgClientTime),
    sequence: readNumber(message.MsgSeq),
    random: readNumber(message.MsgRandom),
    cloudCustomData: message.CloudCustomData,
    needReadReceipt: message.IsNeedReadReceipt === 1,
    readReceiptSentByPeer: message.IsPeerRead,
    messageLifeTime: message.MsgLifeTime,
    onlineOnlyFlag: message.MsgLifeTime === 0,
    messageControlInfo: parseControlInfo(message.SendMsgControl),
    isSupportExtension: message.SupportMessageExtension,
    checkResult: message.MsgCheckResult,
    messageVersion: readNumber(message.MsgVersion),
    messageFlagBits: message.MsgFlagBits,
    revokerInfo: parseRevokerInfo(message.RevokerInfo),
    quoteInfo: parseQuoteInfo(message.InnerSdkCustomData),
    elements: parseServerPushMessageElement(message.MsgBody),
    currentUser: undefined,
  };
}
