import { isRecord, parseRecord, readText } from "#common";

import { translate } from "../../../../shared/translate.ts";
import { emojiKeysToNames } from "../../emoji/emoji-text.ts";

/** What a message tells of the one that it answers. */
export interface QuotedMessage {
  readonly messageID: string;
  readonly text: string;
}

const TEXT = 1;
const MERGED = 10;
/** By the number that stands for the message's type. */
const TYPE_NAMES = [
  "[消息]",
  "[文本]",
  "[自定义消息]",
  "[图片]",
  "[音频]",
  "[视频]",
  "[文件]",
  "[地理位置]",
  "[动画表情]",
  "[群提示]",
  "[聊天记录]",
] as const;

export function readQuotedMessage(cloudCustomData: unknown): QuotedMessage | undefined {
  const quote = parseRecord(cloudCustomData)?.messageReply;
  if (!isRecord(quote)) return undefined;

  const type = Number(quote.messageType);
  const words = type === TEXT || type === MERGED ? readText(quote.messageAbstract) : "";
  const abstract = words || translate(`QEPChat.${TYPE_NAMES[type] ?? TYPE_NAMES[0]}`);
  return {
    messageID: readText(quote.messageID),
    text: `${readText(quote.messageSender)}: ${emojiKeysToNames(abstract)}`,
  };
}
