import { QEPChatEngine } from "#chat-engine";
import type { TextIn } from "#texts";

import { ContactInfoEditType, ContactInfoLabelPosition } from "../../shared/constants.ts";
import type { ContactRecord, Group } from "./contact-record.ts";

const { INPUT, TEXTAREA, SWITCH } = ContactInfoEditType;
const { LEFT, TOP } = ContactInfoLabelPosition;

/** What the user can read or change below the name of a contact. */
export interface ContactField {
  readonly label: TextIn<"QEPContact">;
  readonly labelPosition: (typeof ContactInfoLabelPosition)[keyof typeof ContactInfoLabelPosition];
  /** Only to be read without one. */
  readonly editType?: (typeof ContactInfoEditType)[keyof typeof ContactInfoEditType];
}

export const contactFields = {
  setRemark: { label: "备注名", labelPosition: LEFT, editType: INPUT },
  blackList: { label: "加入黑名单", labelPosition: LEFT, editType: SWITCH },
  setWords: { label: "请填写验证信息", labelPosition: TOP, editType: TEXTAREA },
  displayWords: { label: "验证信息", labelPosition: LEFT },
} as const satisfies Record<string, ContactField>;

export type ContactFieldKey = keyof typeof contactFields;

/** What decides how a contact can be dealt with. */
export interface ContactRelation {
  readonly isSelf: boolean;
  readonly isFriend: boolean;
  readonly isBlocked: boolean;
  /** Whether the account service lets the two talk. */
  readonly canChat: boolean;
}

export function listFields(contact: ContactRecord, relation: ContactRelation): ContactFieldKey[] {
  if (contact.kind === "customerService") return contact.infoKeyList as ContactFieldKey[];
  if (contact.kind === "applicant") return ["displayWords"];
  if (contact.kind === "group") return needsWords(contact) ? ["setWords"] : [];

  const { isSelf, isFriend, isBlocked } = relation;
  if (isSelf) return [];
  if (isFriend) return ["setRemark", "blackList"];
  return isBlocked ? ["blackList"] : ["setWords"];
}

export function isMember({ selfInfo }: Group): boolean {
  return Boolean(selfInfo?.userID);
}

/** Live groups let everybody in. */
function needsWords(group: Group): boolean {
  return !isMember(group) && group.type !== QEPChatEngine.getInstance().TYPES.GRP_AVCHATROOM;
}
