import type { TextIn } from "#texts";

import { getContactID, isSameContact, type ContactRecord } from "./contact-record.ts";

export type SectionKey =
  | "friendApplicationList"
  | "blackList"
  | "groupList"
  | "friendList"
  | "customerList";

export interface ContactSection {
  readonly key: SectionKey;
  readonly title: TextIn<"QEPContact">;
  readonly entries: readonly ContactRecord[];
}

/** Gives each entry a key of its own: two people may have sent a friend request to each other. */
export function placeInSection(
  section: SectionKey,
  entries: readonly ContactRecord[],
): ContactRecord[] {
  return entries.map((entry) => {
    const direction = entry.kind === "applicant" ? entry.type : "";
    return { ...entry, renderKey: `${section}-${getContactID(entry)}-${direction}` };
  });
}

/** What somebody finds may be a friend or a group of theirs already, of whom the own lists know more. */
export function findInOwnLists(
  found: ContactRecord,
  sections: readonly ContactSection[],
): ContactRecord {
  return findEntry(found, found.kind === "group" ? "groupList" : "friendList", sections) ?? found;
}

/**
 * The selected contact after the entries of a section have changed. Who has left the section is selected
 * no more, except as a friend: their request was accepted, or they are not blocked any more.
 */
export function refreshSelected(
  selected: ContactRecord,
  changed: SectionKey,
  sections: readonly ContactSection[],
): ContactRecord | undefined {
  const entry = findEntry(selected, changed, sections);
  if (entry) return entry;

  const wasInSection = selected.renderKey?.startsWith(`${changed}-`);
  if (!wasInSection) return selected;
  return findEntry(selected, "friendList", sections);
}

function findEntry(
  contact: ContactRecord,
  key: SectionKey,
  sections: readonly ContactSection[],
): ContactRecord | undefined {
  const entries = sections.find((section) => section.key === key)?.entries ?? [];
  return (
    entries.find(({ renderKey }) => renderKey === contact.renderKey) ??
    entries.find((entry) => isSameContact(contact, entry))
  );
}
