/*
 * Reads from a message's custom data which message it answers, and makes the line that is shown
 * for it. Texts and merged records show their own words, other kinds the translated name of their
 * type.
 */
import { QuotedType } from "#chat-engine";
import { isRecord, parseRecord, readText } from "#common";

import { translate } from "../../../../shared/translate.ts";
import { emojiKeysToNames } from "../../emoji/emoji-text.ts";
import { cardTitle } from "../merged/card-words.ts";

/** What a message tells of the one that it answers. */
export interface QuotedMessage {
  readonly messageID: string;
  readonly text: string;
}

const typeNames = {
  [QuotedType.ANY]: "[消息]",
  [QuotedType.TEXT]: "[文本]",
  [QuotedType.CUSTOM]: "[自定义消息]",
  [QuotedType.IMAGE]: "[图片]",
  [QuotedType.AUDIO]: "[音频]",
  [QuotedType.VIDEO]: "[视频]",
  [QuotedType.FILE]: "[文件]",
  [QuotedType.LOCATION]: "[地理位置]",
  [QuotedType.FACE]: "[动画表情]",
  [QuotedType.GROUP_TIP]: "[群提示]",
  [QuotedType.MERGED]: "[聊天记录]",
} as const satisfies Record<QuotedType, string>;

/**
 * Undefined means that the message answers none, or that its data can't be read.
 */
export function readQuotedMessage(cloudCustomData: unknown): QuotedMessage | undefined {
  const quote = parseRecord(cloudCustomData)?.messageReply;
  if (!isRecord(quote)) return undefined;

  // A missing type becomes NaN, which finds no name and so ends as the general one.
  const type = Number(quote.messageType) as QuotedType;
  // Newer clients may quote kinds that this one doesn't know.
  const name = typeNames[type] ?? typeNames[QuotedType.ANY];
  const words = readText(quote.messageAbstract);
  // Empty words are falsy, so a text or record without an abstract falls through to the name of
  // its type.
  const abstract =
    (type === QuotedType.TEXT && words) ||
    (type === QuotedType.MERGED && cardTitle(words)) ||
    translate(`QEPChat.${name}`);
  return {
    messageID: readText(quote.messageID),
    text: `${readText(quote.messageSender)}: ${emojiKeysToNames(abstract)}`,
  };
}
