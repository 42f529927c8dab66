import { plainLetters } from "../../../shared/plain-letters.ts";
import { getContactID, type ContactRecord } from "../../QEPContact/contact-record.ts";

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

function namesOf(contact: ContactRecord): string[] {
  const names = contact.kind === "friend" ? [contact.remark, contact.profile?.nick] : [];
  if (contact.kind === "group") names.push(contact.name);
  return [...names, getContactID(contact)].filter((name) => name !== undefined);
}
