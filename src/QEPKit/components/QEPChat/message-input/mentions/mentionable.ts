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

/** Those whose name or ID begins with the typed text. */
export function findMentionable(
  entries: readonly Mentionable[],
  typedText: string,
): readonly Mentionable[] {
  const beginning = plainLetters(typedText);
  return entries.filter((entry) =>
    [shownNameOf(entry), entry.nick, entry.userID].some((name) =>
      plainLetters(name).startsWith(beginning),
    ),
  );
}
