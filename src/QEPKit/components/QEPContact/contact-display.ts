/*
 * Turns a contact of whatever kind into what a screen prints: a picture address, a name and
 * labelled lines. The functions keep no state and only read the record they are given. Names fall
 * back step by step, from the remark to the own name to the ID, so a nameless contact is still
 * shown by its ID.
 */
import { pictureAddresses } from "#chat-engine";
import type { TextIn } from "#texts";

import { getContactID, type ContactRecord } from "./contact-record.ts";

export interface ContactLine {
  readonly label: TextIn<"QEPContact">;
  readonly data: string;
}

export function getContactAvatar(contact: ContactRecord): string {
  if (contact.kind === "group") return contact.avatar || pictureAddresses.defaultGroup;

  // A friend keeps the avatar in an optional profile, other people have it on the record itself.
  // The empty object lets a friend without a profile end at the default picture.
  const { avatar } = contact.kind === "friend" ? (contact.profile ?? {}) : contact;
  return avatar || pictureAddresses.defaultUser;
}

/** The name in lists: the user's own remark comes first. */
export function getContactName(contact: ContactRecord): string {
  // With || an empty remark counts as none.
  return (contact.kind === "friend" && contact.remark) || getContactInfoName(contact);
}

/** The name above the details, where the remark has a line of its own. */
export function getContactInfoName(contact: ContactRecord): string {
  return getOwnName(contact) || getContactID(contact);
}

export function getContactBasicInfo(contact: ContactRecord): ContactLine[] {
  const { kind } = contact;
  const lines: ContactLine[] = [
    { label: kind === "group" ? "群ID" : "ID", data: getContactID(contact) },
  ];
  if (kind === "group" && contact.type) lines.push({ label: "群类型", data: contact.type });

  const signature = kind === "friend" && contact.profile?.selfSignature;
  if (signature) lines.push({ label: "个性签名", data: signature });
  return lines;
}

function getOwnName(contact: ContactRecord): string | undefined {
  switch (contact.kind) {
    case "group":
      return contact.name;
    case "friend":
      return contact.profile?.nick;
    default:
      return contact.nick;
  }
}
