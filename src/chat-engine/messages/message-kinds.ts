import { TYPES, type ChatMessage, type MessagePayloads, type MessageType } from "#messaging";
import type { TextKey } from "#texts";

import type { MessageContent, MessageHandler } from "./message-handler.ts";

/** What the engine knows of one kind of message. Names are keys of the language tables. */
export interface MessageKind<Payload extends object = object> {
  /** What a screen needs to draw it; missing for a kind that is not drawn. */
  readonly read?: (handler: MessageHandler, message: ChatMessage) => MessageContent;
  /** In the chat, while it can't be shown itself, and in push notices. */
  readonly name: TextKey;
  /** As the last message of a conversation. */
  readonly nameInList?: TextKey;
  /** In a notice of the system. */
  readonly nameInNotice?: TextKey;
  /** In the summary of messages that are forwarded as one. */
  readonly nameInForward?: TextKey;
  readonly quote: (payload: Partial<Payload>) => QuotedMessage;
}

/** The numbers by which clients tell each other what kind of message is quoted. */
export const QuotedType = {
  ANY: 0,
  TEXT: 1,
  CUSTOM: 2,
  IMAGE: 3,
  AUDIO: 4,
  VIDEO: 5,
  FILE: 6,
  LOCATION: 7,
  FACE: 8,
  GROUP_TIP: 9,
  MERGED: 10,
} as const;
export type QuotedType = (typeof QuotedType)[keyof typeof QuotedType];

/** How other clients are told what is quoted: by its type, and in words that are never translated. */
interface QuotedMessage {
  readonly type: QuotedType;
  readonly abstract: string;
}

const NAME_OF_ANY = "QEPChat.[消息]";
const quoteNothing = (): QuotedMessage => ({ type: QuotedType.ANY, abstract: "" });

/**
 * A new kind of message is a record here and one in `message-elements.ts` of the screens, with the component that
 * draws it. What it carries is said in the messaging client's `payloads.ts`. A text is shown by its words wherever
 * others have a name.
 */
const messageKinds: { readonly [Type in MessageType]: MessageKind<MessagePayloads[Type]> } = {
  [TYPES.MSG_TEXT]: {
    read: (handler, message) => handler.handleTextMessage(message),
    name: "QEPChat.[文本]",
    quote: ({ text = "" }) => ({ type: QuotedType.TEXT, abstract: text }),
  },
  [TYPES.MSG_CUSTOM]: {
    read: (handler, message) => handler.handleCustomMessage(message),
    name: "QEPChat.[自定义消息]",
    nameInList: "QEPChat.[自定义消息]",
    nameInNotice: "QEPChat.自定义",
    nameInForward: "QEPChat.[自定义消息]",
    quote: () => ({ type: QuotedType.CUSTOM, abstract: "[自定义消息]" }),
  },
  [TYPES.MSG_IMAGE]: {
    read: (handler, message) => handler.handleImageMessage(message),
    name: "QEPChat.[图片]",
    nameInList: "QEPChat.[图片]",
    nameInNotice: "QEPChat.图片",
    nameInForward: "QEPChat.[图片]",
    quote: () => ({ type: QuotedType.IMAGE, abstract: "[图片]" }),
  },
  [TYPES.MSG_AUDIO]: {
    read: (handler, message) => handler.handleAudioMessage(message),
    name: "QEPChat.[语音]",
    nameInList: "QEPChat.[语音]",
    nameInNotice: "QEPChat.语音",
    nameInForward: "QEPChat.[音频]",
    quote: () => ({ type: QuotedType.AUDIO, abstract: "[语音]" }),
  },
  [TYPES.MSG_VIDEO]: {
    read: (handler, message) => handler.handleVideoMessage(message),
    name: "QEPChat.[视频]",
    nameInList: "QEPChat.[视频]",
    nameInNotice: "QEPChat.视频",
    nameInForward: "QEPChat.[视频]",
    quote: () => ({ type: QuotedType.VIDEO, abstract: "[视频]" }),
  },
  [TYPES.MSG_FILE]: {
    read: (handler, message) => handler.handleFileMessage(message),
    name: "QEPChat.[文件]",
    nameInList: "QEPChat.[文件]",
    nameInNotice: "QEPChat.文件",
    nameInForward: "QEPChat.[文件]",
    quote: () => ({ type: QuotedType.FILE, abstract: "[文件]" }),
  },
  [TYPES.MSG_LOCATION]: {
    read: (handler, message) => handler.handleLocationMessage(message),
    name: "QEPChat.[地理位置]",
    nameInList: "QEPChat.[位置]",
    nameInNotice: "QEPChat.位置",
    quote: () => ({ type: QuotedType.LOCATION, abstract: "" }),
  },
  [TYPES.MSG_FACE]: {
    read: (handler, message) => handler.handleFaceMessage(message),
    name: "QEPChat.[动画表情]",
    nameInList: "QEPChat.[动画表情]",
    nameInNotice: "QEPChat.表情",
    nameInForward: "QEPChat.[动画表情]",
    quote: () => ({ type: QuotedType.FACE, abstract: "[表情]" }),
  },
  [TYPES.MSG_MERGER]: {
    read: (handler, message) => handler.handleMergeMessage(message),
    name: "QEPChat.[聊天记录]",
    nameInList: "QEPChat.[聊天记录]",
    nameInNotice: "QEPChat.聊天记录",
    nameInForward: "QEPChat.[聊天记录]",
    quote: ({ title = "" }) => ({ type: QuotedType.MERGED, abstract: title }),
  },
  [TYPES.MSG_STREAM]: { name: NAME_OF_ANY, nameInList: NAME_OF_ANY, quote: quoteNothing },
  [TYPES.MSG_GRP_TIP]: {
    read: (handler, message) => handler.handleGroupTipsMessage(message),
    name: NAME_OF_ANY,
    nameInList: "QEPChat.[群提示消息]",
    quote: () => ({ type: QuotedType.GROUP_TIP, abstract: "" }),
  },
  [TYPES.MSG_GRP_SYS_NOTICE]: {
    name: NAME_OF_ANY,
    nameInList: "QEPChat.[群系统消息]",
    quote: quoteNothing,
  },
};

const unknownKind: MessageKind = { name: NAME_OF_ANY, quote: quoteNothing };
const kindsByType = new Map<string, MessageKind>(Object.entries(messageKinds));

/** Newer clients may send kinds that this one doesn't know. */
export function messageKindOf(type = ""): MessageKind {
  return kindsByType.get(type) ?? unknownKind;
}
