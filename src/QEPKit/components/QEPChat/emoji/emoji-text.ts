import { emojiByKey, findEmoji, pictureAddresses } from "#chat-engine";

import { translate } from "../../../shared/translate.ts";

type EmojiTextPart =
  | { readonly type: "text"; readonly content: string }
  | { readonly type: "image"; readonly content: string; readonly emojiKey: string };

/** "[QEPEmoji_Smile]", "[微笑]", and whatever else stands in brackets. */
const BRACKETED = /\[[^\]]+\]/g;

/** What an emoji is called in the language in use: "[微笑]". */
export function emojiKeyToName(key: string): string {
  const emoji = emojiByKey.get(key);
  return emoji ? translate(`Emoji.${emoji.key}`) : key;
}

/** For places that show one line of words and no pictures. */
export function emojiKeysToNames(text = ""): string {
  return text.replace(BRACKETED, (run) => (emojiByKey.has(run) ? emojiKeyToName(run) : run));
}

/** So that a name that somebody types goes out as the emoji. */
export function emojiNamesToKeys(text = ""): string {
  return text.replace(BRACKETED, (run) => findEmoji(run)?.key ?? run);
}

export function emojiPicture(key: string): string {
  return pictureAddresses.emoji + emojiByKey.get(key)?.pictureFile;
}

/** Cuts a text into words and pictures. */
export function splitEmojiText(text: string): EmojiTextPart[] {
  const parts: EmojiTextPart[] = [];
  let end = 0;
  for (const { 0: run, index } of text.matchAll(BRACKETED)) {
    if (index > end) parts.push({ type: "text", content: text.slice(end, index) });
    parts.push(
      emojiByKey.has(run)
        ? { type: "image", content: emojiPicture(run), emojiKey: run }
        : { type: "text", content: run },
    );
    end = index + run.length;
  }
  if (end < text.length) parts.push({ type: "text", content: text.slice(end) });
  return parts;
}
