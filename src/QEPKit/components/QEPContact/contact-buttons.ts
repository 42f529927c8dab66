/*
 * Decides which buttons a contact gets and what a press on each does. listButtons picks keys by
 * the kind of contact, and for people by their relation to the user; contactButtons holds the
 * label, look and action behind each key. The actions take the ID out of the contact and hand it
 * to the contact operations, or pass on the whole contact to open its chat.
 */
import { QEPChatEngine } from "#chat-engine";
import type { TextIn } from "#texts";

import { ContactInfoButtonType } from "../../shared/constants.ts";
import { readRights } from "../QEPGroup/management/group-rights.ts";
import { isMember, type ContactRelation } from "./contact-fields.ts";
import {
  acceptFriendApplicationFromContact,
  addFriendFromContact,
  dismissGroupFromContact,
  enterConversationFromContact,
  joinGroupFromContact,
  quitGroupFromContact,
  refuseFriendApplicationFromContact,
  removeFriend,
} from "./contact-operations.ts";
import {
  getContactID,
  type ContactRecord,
  type FriendApplicant,
  type Group,
} from "./contact-record.ts";
import { contactView } from "./contact-view.ts";

const REQUEST_SOURCE = "AddSource_Type_Web";
const { SUBMIT, CANCEL } = ContactInfoButtonType;

export interface ContactButton {
  readonly label: TextIn<"QEPContact">;
  readonly type: (typeof ContactInfoButtonType)[keyof typeof ContactInfoButtonType];
  /** Answers true when it has opened a chat. The words are those that the user sends along. */
  onClick(contact: ContactRecord, words: string): Promise<boolean | void>;
}

/**
 * Checked against ContactButton by satisfies, which keeps the exact names, so ContactButtonKey
 * below follows from the entries by itself.
 */
export const contactButtons = {
  dismissGroup: {
    label: "解散群聊",
    type: CANCEL,
    onClick: (group) => dismissGroupFromContact(getContactID(group)),
  },
  quitGroup: {
    label: "退出群聊",
    type: CANCEL,
    onClick: (group) => quitGroupFromContact(getContactID(group)),
  },
  joinGroup: {
    label: "发送申请",
    type: SUBMIT,
    onClick: (group, words) => joinGroupFromContact(getContactID(group), words),
  },
  joinAVChatGroup: {
    label: "加入直播群",
    type: SUBMIT,
    // Joins by the same operation as joinGroup but sends no words along; listFields offers none
    // for a live group.
    onClick: (group) => joinGroupFromContact(getContactID(group)),
  },
  enterGroupConversation: {
    label: "进入群聊",
    type: SUBMIT,
    onClick: enterConversationFromContact,
  },
  addFriend: {
    label: "发送申请",
    type: SUBMIT,
    onClick: (person, wording) =>
      addFriendFromContact({ to: getContactID(person), source: REQUEST_SOURCE, wording }),
  },
  deleteFriend: {
    label: "删除好友",
    type: CANCEL,
    onClick: (friend) => removeFriend(getContactID(friend)),
  },
  enterC2CConversation: {
    label: "发送消息",
    type: SUBMIT,
    onClick: enterConversationFromContact,
  },
  acceptFriendApplication: {
    label: "同意",
    type: SUBMIT,
    // Moves to the friend list only when accepting has made the two friends. It returns nothing,
    // since no chat has been opened.
    onClick: async (applicant) => {
      const areFriends = await acceptFriendApplicationFromContact(getContactID(applicant));
      if (areFriends) contactView.openSection("friendList");
    },
  },
  refuseFriendApplication: {
    label: "拒绝",
    type: CANCEL,
    onClick: (applicant) => refuseFriendApplicationFromContact(getContactID(applicant)),
  },
} as const satisfies Record<string, ContactButton>;

export type ContactButtonKey = keyof typeof contactButtons;

/**
 * The kind is looked at first, so the relation matters only for people who are neither applicants
 * nor accounts for questions. The keys are listed in the order that the tests expect.
 */
export function listButtons(contact: ContactRecord, relation: ContactRelation): ContactButtonKey[] {
  // Such an account brings its own keys. The cast checks nothing at run time, so they have to be
  // names in contactButtons.
  if (contact.kind === "customerService") return contact.btnKeyList as ContactButtonKey[];
  if (contact.kind === "applicant") return listRequestButtons(contact);
  if (contact.kind === "group") return listGroupButtons(contact);

  const { isSelf, isFriend, isBlocked, canChat } = relation;
  // Has to come before the check for blocking, or a blocked friend could be neither deleted nor
  // written to. Without canChat only deleting is left.
  if (isFriend) return canChat ? ["deleteFriend", "enterC2CConversation"] : ["deleteFriend"];
  return isSelf || isBlocked ? [] : ["addFriend"];
}

/**
 * Only the one who receives a request can answer it; for a request that the user has sent the list
 * is empty.
 */
function listRequestButtons({ type }: FriendApplicant): ContactButtonKey[] {
  const isSentToMe = type === QEPChatEngine.getInstance().TYPES.SNS_APPLICATION_SENT_TO_ME;
  return isSentToMe ? ["refuseFriendApplication", "acceptFriendApplication"] : [];
}

function listGroupButtons(group: Group): ContactButtonKey[] {
  const { TYPES } = QEPChatEngine.getInstance();
  if (isMember(group)) {
    // Depends on both the type of the group and the role: an owner gets dismissGroup in an
    // ordinary group but quitGroup in one of type "Private".
    const { canDismiss } = readRights(group.type, group.selfInfo?.role);
    return [canDismiss ? "dismissGroup" : "quitGroup", "enterGroupConversation"];
  }
  return [group.type === TYPES.GRP_AVCHATROOM ? "joinAVChatGroup" : "joinGroup"];
}
