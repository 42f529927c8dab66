import { isRecord, parseRecord, type JsonRecord } from "#common";
import type { ChatMessage } from "#messaging";

import { messageKindOf } from "./message-kinds.ts";

const QUOTE_VERSION = 1;

/** Puts the record of the quoted message into a new message's custom data. Members that the caller gives win. */
export function quoteIn(
  cloudCustomData: string | undefined,
  quoted: ChatMessage,
  kind: "quote" | "reply",
): string {
  const { abstract, type } = messageKindOf(quoted.type).quote(quoted.payload);
  const messageReply = {
    messageAbstract: abstract,
    messageSender: quoted.nick || quoted.from,
    messageID: quoted.ID,
    messageType: type,
    messageTime: quoted.time,
    messageSequence: quoted.sequence,
    version: QUOTE_VERSION,
    ...(kind === "reply" && { messageRootID: getRootID(quoted) }),
  };
  const data = parseRecord(cloudCustomData) ?? {};
  const given = isRecord(data.messageReply) ? data.messageReply : {};
  return JSON.stringify({ ...data, messageReply: { ...messageReply, ...given } });
}

/** The first message of the thread that a reply to this message joins. */
export function getRootID(message: ChatMessage): string {
  const reply = parseRecord(message.cloudCustomData)?.messageReply;
  const rootID = isRecord(reply) ? reply.messageRootID : undefined;
  return typeof rootID === "string" && rootID ? rootID : message.ID;
}

/** The root message's custom data with one more reply; undefined when other clients have left it unreadable. */
export function addReply(rootMessage: ChatMessage, repliedTo: ChatMessage): string | undefined {
  const data: JsonRecord | undefined = rootMessage.cloudCustomData
    ? parseRecord(rootMessage.cloudCustomData)
    : {};
  if (!data) return undefined;

  const known = isRecord(data.messageReplies) ? data.messageReplies : {};
  const reply = {
    messageAbstract: messageKindOf(repliedTo.type).quote(repliedTo.payload).abstract,
    messageSender: repliedTo.nick || repliedTo.from,
    messageID: repliedTo.ID,
  };
  const replies = [...(Array.isArray(known.replies) ? known.replies : []), reply];
  return JSON.stringify({ ...data, messageReplies: { ...known, replies } });
}
