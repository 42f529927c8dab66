import type { ConversationModel } from "#chat-engine";

import { plainLetters } from "../../../shared/plain-letters.ts";
import {
  getContactID,
  type ContactRecord,
  type Stranger,
} from "../../QEPContact/contact-record.ts";

/** Those whose name or ID has the typed text in it. Whose name begins with it comes first. */
export function findContacts(
  contacts: readonly ContactRecord[],
  typedText: string,
): readonly ContactRecord[] {
  const wanted = plainLetters(typedText.trim());
  if (!wanted) return [];

  const beginning: ContactRecord[] = [];
  const others: ContactRecord[] = [];
  for (const contact of contacts) {
    const names = namesOf(contact).map(plainLetters);
    if (names.some((name) => name.startsWith(wanted))) beginning.push(contact);
    else if (names.some((name) => name.includes(wanted))) others.push(contact);
  }
  return [...beginning, ...others];
}

/** Those with whom there is a chat though they are no friends, under the names that it has in the list. */
export function listStrangers(
  chats: readonly ConversationModel[],
  friends: readonly { readonly userID: string }[],
): readonly Stranger[] {
  const friendIDs = new Set(friends.map(({ userID }) => userID));
  return chats.flatMap((chat) => {
    const { userID = "", avatar } = chat.userProfile ?? {};
    if (!userID || chat.conversationID !== `C2C${userID}` || friendIDs.has(userID)) return [];
    return { kind: "stranger", userID, nick: chat.getShowName(), avatar };
  });
}

function namesOf(contact: ContactRecord): string[] {
  const names = contact.kind === "friend" ? [contact.remark, contact.profile?.nick] : [];
  if (contact.kind === "group") names.push(contact.name);
  if (contact.kind === "stranger") names.push(contact.nick);
  return [...names, getContactID(contact)].filter((name) => name !== undefined);
}
