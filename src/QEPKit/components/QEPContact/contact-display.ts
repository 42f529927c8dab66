import { pictureAddresses } from "#chat-engine";

import type { ContactRecord } from "./contact-record.ts";
import { isFriendApplication } from "./friendship.ts";

export interface ContactLine {
  /** The source text of a label, to be translated as "QEPContact." and the label. */
  readonly label: string;
  readonly data: string;
}

export function getContactAvatar({ avatar, profile, groupID }: ContactRecord): string {
  const defaultPicture = groupID ? pictureAddresses.defaultGroup : pictureAddresses.defaultUser;
  return avatar || profile?.avatar || defaultPicture;
}

/** The name in lists: the user's own remark comes first. */
export function getContactName(contact: ContactRecord): string {
  return contact.remark || getContactInfoName(contact);
}

/** The name above the details, where the remark has a line of its own. */
export function getContactInfoName(contact: ContactRecord): string {
  const { name, profile, nick, groupID, userID } = contact;
  return name || profile?.nick || nick || groupID || userID || "";
}

export function getContactBasicInfo(contact: ContactRecord): ContactLine[] {
  const { groupID, userID = "", type, profile } = contact;
  const lines = [groupID ? { label: "群ID", data: groupID } : { label: "ID", data: userID }];
  if (!isFriendApplication(contact)) {
    const label = groupID ? "群类型" : "个性签名";
    lines.push({ label, data: type || profile?.selfSignature || "" });
  }
  return lines;
}
