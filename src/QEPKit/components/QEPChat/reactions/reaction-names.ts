import type { MessageReaction } from "#chat-engine";

import { translate } from "../../../shared/translate.ts";

const MOST_NAMES = 3;
const LONGEST_NAME = 10;

interface ReactionNames {
  readonly names: string;
  /** How many they are, when there are more than names. */
  readonly total: string;
}

/** Who has given a reaction: the first three by name. */
export function reactionNames({
  partialUserList,
  totalUserCount,
}: Pick<MessageReaction, "partialUserList" | "totalUserCount">): ReactionNames {
  // Names that could not be fetched are missing.
  if (partialUserList.length === 0) return { names: String(totalUserCount), total: "" };

  const names = partialUserList
    .slice(0, MOST_NAMES)
    .map(({ nick, userID }) => shorten(nick || userID))
    .join(",");
  if (totalUserCount <= MOST_NAMES) return { names, total: "" };

  const total = `...${translate("QEPChat.等")} ${totalUserCount} ${translate("QEPChat.人")}`;
  return { names, total };
}

function shorten(name: string): string {
  const characters = [...name];
  if (characters.length <= LONGEST_NAME) return name;
  return `${characters.slice(0, LONGEST_NAME).join("")}...`;
}
