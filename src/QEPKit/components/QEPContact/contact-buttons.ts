import { QEPChatEngine } from "#chat-engine";

import { ContactInfoButtonType } from "../../shared/constants.ts";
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
import type { ContactRecord } from "./contact-record.ts";
import { contactView } from "./contact-view.ts";
import { isFriendApplication } from "./friendship.ts";

const REQUEST_SOURCE = "AddSource_Type_Web";
const { SUBMIT, CANCEL } = ContactInfoButtonType;

export interface ContactButton {
  /** The source text of its label, to be translated as "QEPContact." and the label. */
  readonly label: string;
  readonly type: (typeof ContactInfoButtonType)[keyof typeof ContactInfoButtonType];
  /** Answers true when it has opened a chat. The words are those that the user sends along. */
  onClick(contact: ContactRecord, words: string): Promise<boolean | void>;
}

export const contactButtons = {
  dismissGroup: {
    label: "解散群聊",
    type: CANCEL,
    onClick: ({ groupID = "" }) => dismissGroupFromContact(groupID),
  },
  quitGroup: {
    label: "退出群聊",
    type: CANCEL,
    onClick: ({ groupID = "" }) => quitGroupFromContact(groupID),
  },
  joinGroup: {
    label: "发送申请",
    type: SUBMIT,
    onClick: ({ groupID = "" }, words) => joinGroupFromContact(groupID, words),
  },
  joinAVChatGroup: {
    label: "加入直播群",
    type: SUBMIT,
    onClick: ({ groupID = "" }) => joinGroupFromContact(groupID),
  },
  enterGroupConversation: {
    label: "进入群聊",
    type: SUBMIT,
    onClick: enterConversationFromContact,
  },
  addFriend: {
    label: "发送申请",
    type: SUBMIT,
    onClick: ({ userID: to = "" }, wording) =>
      addFriendFromContact({ to, source: REQUEST_SOURCE, wording }),
  },
  deleteFriend: {
    label: "删除好友",
    type: CANCEL,
    onClick: ({ userID = "" }) => removeFriend(userID),
  },
  enterC2CConversation: {
    label: "发送消息",
    type: SUBMIT,
    onClick: enterConversationFromContact,
  },
  acceptFriendApplication: {
    label: "同意",
    type: SUBMIT,
    onClick: async ({ userID = "" }) => {
      const areFriends = await acceptFriendApplicationFromContact(userID);
      if (areFriends) contactView.openSection("friendList");
    },
  },
  refuseFriendApplication: {
    label: "拒绝",
    type: CANCEL,
    onClick: ({ userID = "" }) => refuseFriendApplicationFromContact(userID),
  },
} as const satisfies Record<string, ContactButton>;

export type ContactButtonKey = keyof typeof contactButtons;

export function listButtons(contact: ContactRecord, relation: ContactRelation): ContactButtonKey[] {
  if (contact.btnKeyList) return contact.btnKeyList as ContactButtonKey[];
  if (isFriendApplication(contact)) return listRequestButtons(contact);
  if (contact.groupID) return listGroupButtons(contact);

  const { isSelf, isFriend, isBlocked, canChat } = relation;
  if (isFriend) return canChat ? ["deleteFriend", "enterC2CConversation"] : ["deleteFriend"];
  return isSelf || isBlocked ? [] : ["addFriend"];
}

function listRequestButtons({ type }: ContactRecord): ContactButtonKey[] {
  const isSentToMe = type === QEPChatEngine.getInstance().TYPES.SNS_APPLICATION_SENT_TO_ME;
  return isSentToMe ? ["refuseFriendApplication", "acceptFriendApplication"] : [];
}

function listGroupButtons(group: ContactRecord): ContactButtonKey[] {
  const { TYPES } = QEPChatEngine.getInstance();
  if (isMember(group)) {
    const isOwner = group.selfInfo?.role === TYPES.GRP_MBR_ROLE_OWNER;
    return [isOwner ? "dismissGroup" : "quitGroup", "enterGroupConversation"];
  }
  return [group.type === TYPES.GRP_AVCHATROOM ? "joinAVChatGroup" : "joinGroup"];
}
