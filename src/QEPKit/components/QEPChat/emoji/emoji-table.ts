import { emojiTable, pictureAddresses } from "#chat-engine";

import { EmojiType } from "../../../shared/constants.ts";

/** One tab of the picker. Big emoji are stickers: they are sent as messages of their own. */
export interface EmojiGroup {
  readonly emojiGroupID: number;
  readonly type: (typeof EmojiType)[keyof typeof EmojiType];
  /** The folder of the group's pictures. */
  readonly url: string;
  /** Emoji keys, or the names of stickers. */
  readonly list: readonly string[];
}

/** From an emoji's key to its picture, in the order of the picker. */
export const basicEmojiFileMap: Readonly<Record<string, string>> = Object.fromEntries(
  emojiTable.map(({ key, pictureFile }) => [key, pictureFile]),
);

export const bigEmojiGroups: readonly EmojiGroup[] = [
  stickerGroup(1, "yz", 18),
  stickerGroup(2, "ys", 16),
  stickerGroup(3, "gcs", 17),
];

export const emojiGroupList: readonly EmojiGroup[] = [
  {
    emojiGroupID: 0,
    type: EmojiType.BASIC,
    url: pictureAddresses.emoji,
    list: Object.keys(basicEmojiFileMap),
  },
  ...bigEmojiGroups,
];

/** What the reactions to messages are chosen from. */
export const emojiConfig = {
  emojiBaseUrl: pictureAddresses.emoji,
  emojiUrlMapping: basicEmojiFileMap,
  emojiNameMapping: Object.fromEntries(
    emojiTable.map(({ key, chineseName }) => [key, chineseName]),
  ) as Readonly<Record<string, string>>,
};

function stickerGroup(emojiGroupID: number, prefix: string, count: number): EmojiGroup {
  const list = Array.from({ length: count }, (_, index) => prefix + String(index).padStart(2, "0"));
  return { emojiGroupID, type: EmojiType.BIG, url: pictureAddresses.stickers, list };
}
