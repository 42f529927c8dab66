import type { TextIn } from "#texts";

import { translate } from "../../../../shared/translate.ts";
import { emojiKeysToNames } from "../../emoji/emoji-text.ts";

/** What the sender's app writes into a card, in the sender's language. */
const wordsByKey: Partial<Record<TextIn<"QEPChat">, readonly string[]>> = {
  群聊的聊天记录: ["群聊的聊天記錄", "Group chat history"],
  "[自定义消息]": ["[自訂訊息]", "[Custom Message]"],
  "[图片]": ["[圖片]", "[Image]"],
  "[音频]": ["[音訊]", "[Voice]"],
  "[视频]": ["[影片]", "[Video]"],
  "[文件]": ["[檔案]", "[File]"],
  "[动画表情]": ["[動畫表情]", "[Animated Sticker]"],
  "[聊天记录]": ["[聊天記錄]", "[Chat History]"],
};
const keys = new Map(
  Object.entries(wordsByKey).flatMap(([key, words]) =>
    [key, ...words].map((word) => [word, key as TextIn<"QEPChat">]),
  ),
);
/** Some apps cut a line off in the middle of an emoji. */
const CUT_EMOJI = /\[QEPEmoji\w*$/;
const CHAT_OF_TWO = /^(.+) (?:和|and) (.+) (?:的聊天记录|的聊天記錄|chat history)$/s;

/** The title of a card that holds several messages, in the reader's language. */
export function cardTitle(title = ""): string {
  const [, one, other] = CHAT_OF_TWO.exec(title) ?? [];
  return one && other
    ? [one, translate("QEPChat.和"), other, translate("QEPChat.的聊天记录")].join(" ")
    : inReadersLanguage(title);
}

/** One of a card's lines, such as "Anna: [图片]". */
export function cardLine(line: string): string {
  const start = line.lastIndexOf(": ") + 2;
  return line.slice(0, start) + inReadersLanguage(line.slice(start));
}

function inReadersLanguage(words: string): string {
  const key = keys.get(words);
  return key ? translate(`QEPChat.${key}`) : emojiKeysToNames(words.replace(CUT_EMOJI, ""));
}
