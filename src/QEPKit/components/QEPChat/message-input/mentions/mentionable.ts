import { QEPChatEngine, type StoreValue } from "#chat-engine";

import { mentionIcon } from "../../../../assets/icons/message-input.ts";
import { plainLetters } from "../../../../shared/plain-letters.ts";
import { translate } from "../../../../shared/translate.ts";

type GroupMember = StoreValue<"group", "currentGroupMemberList">[number];

/** Somebody whom a message to the open group can name. */
export type Mentionable = Pick<GroupMember, "userID" | "nick" | "avatar">;

/** What stands before the caret: "@" and the beginning of a name. */
export interface TypedMention {
  readonly query: string;
  /** Of the "@" in the text. */
  readonly position: number;
  /** Of the "@" on the screen. */
  readonly left: number;
  readonly top: number;
}

/** Readers' devices look for this name, whatever language is spoken here. */
export const atAllEntry: Mentionable = {
  userID: QEPChatEngine.getInstance().TYPES.MSG_AT_ALL,
  nick: "所有人",
  avatar: mentionIcon,
};

/** As the message names them. */
export function nameOf({ nick, userID }: Mentionable): string {
  return nick || userID;
}

/** As the list names them, in the reader's language. */
export function shownNameOf(entry: Mentionable): string {
  return entry.userID === atAllEntry.userID ? translate("QEPChat.所有人") : nameOf(entry);
}

/** Those whose name or ID begins with the typed text. Behind a whole name and a blank, other words follow. */
export function findMentionable(
  entries: readonly Mentionable[],
  typedText: string,
): readonly Mentionable[] {
  const typed = plainLetters(typedText);
  const named = entries.map((entry) => ({
    entry,
    names: [shownNameOf(entry), entry.nick, entry.userID].filter(Boolean).map(plainLetters),
  }));
  const isWhole = (name: string) => typed.startsWith(name) && /^\s/.test(typed.slice(name.length));
  if (named.some(({ names }) => names.some(isWhole))) return [];

  return named
    .filter(({ names }) => names.some((name) => name.startsWith(typed)))
    .map(({ entry }) => entry);
}
