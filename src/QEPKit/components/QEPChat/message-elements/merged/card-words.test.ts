/*
 * Checks that the titles and lines of merged cards come out in the reader's language, that other
 * words stay, and that a cut-off emoji goes.
 */
import { expect, test } from "vitest";

import { cardLine, cardTitle } from "./card-words.ts";

test.each([
  [cardTitle, "Group chat history", "群聊的聊天记录"],
  [cardTitle, "Anna and Ben chat history", "Anna 和 Ben 的聊天记录"],
  [cardTitle, "Plans", "Plans"],
  [cardLine, "Anna: [Image]", "Anna: [图片]"],
  [cardLine, "Anna: we go by boat [QEPEmoji", "Anna: we go by boat "],
])(
  "whatever language its sender reads, a card is in the reader's own: %o %s",
  (read, sent, shown) => {
    expect(read(sent)).toBe(shown);
  },
);
