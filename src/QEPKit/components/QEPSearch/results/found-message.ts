import { readFileName, readText } from "#common";
import {
  messageKindOf,
  QEPChatEngine,
  type MessageContent,
  type MessageModel,
  type MessageType,
  type SearchedType,
} from "#chat-engine";

import { translate } from "../../../shared/translate.ts";
import { emojiKeysToNames } from "../../QEPChat/emoji/emoji-text.ts";
import { beginNearMark, splitByKeywords, type AbstractSegment } from "./marked-text.ts";

const { TYPES } = QEPChatEngine.getInstance();

/** "info" is one line, "bubble" the message as its kind is drawn, "file" a file and "image" a picture alone. */
export type DisplayType = "info" | "bubble" | "file" | "image";

/** How much of a single line stands before the first mark. */
const LEAD_LENGTH = 10;

const typeLabels = {
  [TYPES.MSG_TEXT]: "[文本]",
  [TYPES.MSG_IMAGE]: "[图片]",
  [TYPES.MSG_AUDIO]: "[语音]",
  [TYPES.MSG_VIDEO]: "[视频]",
  [TYPES.MSG_FILE]: "[文件]",
  [TYPES.MSG_CUSTOM]: "[自定义消息]",
  [TYPES.MSG_MERGER]: "[合并消息]",
  [TYPES.MSG_LOCATION]: "[位置消息]",
  [TYPES.MSG_GRP_SYS_NOTICE]: "[系统消息]",
} as const satisfies Partial<Record<MessageType, string>> & Record<SearchedType, string>;
const labelsByType = new Map(Object.entries(typeLabels));

export function messageTypeLabel(type: string): string {
  const label = labelsByType.get(type);
  return translate(label ? `QEPSearch.${label}` : messageKindOf(type).name);
}

/** The words of a message, with the keywords marked. Emoji read as their names, which are never cut. */
export function abstractOf(
  { payload }: Pick<MessageModel, "payload">,
  keywords: readonly string[],
): AbstractSegment[] {
  const { text, fileName, description, title } = payload as Readonly<Record<string, unknown>>;
  const words = [
    emojiKeysToNames(readText(text)),
    readFileName(fileName),
    ...[description, title].map(readText),
  ];
  return splitByKeywords(words.find(Boolean) ?? "", keywords);
}

/** The same in one line, which begins with the kind of a message that is no text. */
export function labelledAbstractOf(
  message: Pick<MessageModel, "payload" | "type">,
  keywords: readonly string[],
): readonly AbstractSegment[] {
  const abstract = beginNearMark(abstractOf(message, keywords), LEAD_LENGTH);
  if (message.type === TYPES.MSG_TEXT) return abstract;
  const label = messageTypeLabel(message.type) + translate("QEPSearch.]");
  return [{ text: label, isHighlight: false }, ...abstract];
}

/** What the engine reads from a message. Payloads are written by others and may hold anything. */
export function contentOf(message: MessageModel): MessageContent {
  try {
    return message.getMessageContent();
  } catch (error) {
    console.warn(`Search: message ${message.ID} cannot be read.`, error);
    return {};
  }
}
