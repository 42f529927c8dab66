import { isRecord, parseRecord, type JsonRecord } from "#common";
import { TYPES, type ChatMessage } from "#messaging";

const QUOTE_VERSION = 1;

/** How a quoted message is described to other clients: by a number for its type, and in words that are never translated. */
const quotedTypes = new Map<string, { readonly type: number; readonly abstract: string }>([
  [TYPES.MSG_CUSTOM, { type: 2, abstract: "[自定义消息]" }],
  [TYPES.MSG_IMAGE, { type: 3, abstract: "[图片]" }],
  [TYPES.MSG_AUDIO, { type: 4, abstract: "[语音]" }],
  [TYPES.MSG_VIDEO, { type: 5, abstract: "[视频]" }],
  [TYPES.MSG_FILE, { type: 6, abstract: "[文件]" }],
  [TYPES.MSG_LOCATION, { type: 7, abstract: "" }],
  [TYPES.MSG_FACE, { type: 8, abstract: "[表情]" }],
  [TYPES.MSG_GRP_TIP, { type: 9, abstract: "" }],
]);

/** Puts the record of the quoted message into a new message's custom data. Members that the caller gives win. */
export function quoteIn(
  cloudCustomData: string | undefined,
  quoted: ChatMessage,
  kind: "quote" | "reply",
): string {
  const { abstract, type } = getMessageAbstractAndType(quoted);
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
    messageAbstract: getMessageAbstractAndType(repliedTo).abstract,
    messageSender: repliedTo.nick || repliedTo.from,
    messageID: repliedTo.ID,
  };
  const replies = [...(Array.isArray(known.replies) ? known.replies : []), reply];
  return JSON.stringify({ ...data, messageReplies: { ...known, replies } });
}

function getMessageAbstractAndType({ type, payload }: ChatMessage): {
  readonly abstract: string;
  readonly type: number;
} {
  const { text = "", title = "" } = payload as { text?: string; title?: string };
  if (type === TYPES.MSG_TEXT) return { type: 1, abstract: text };
  if (type === TYPES.MSG_MERGER) return { type: 10, abstract: title };

  return quotedTypes.get(type) ?? { type: 0, abstract: "" };
}
