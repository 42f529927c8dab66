/*
 * Builds the full record of a group and writes partial news into it. Both ways end in
 * `updateGroupProfile`, so a field that is `undefined` leaves a default alone just as it leaves a
 * known value alone.
 */
import { omitBy } from "es-toolkit";

import type { CustomField, GroupProfile, OwnMembership } from "../records.ts";
import { mergeCustomFields } from "../users/profile-tags.ts";

/** What has become known of a group. Whatever is left out stays as it is. */
export type GroupNews = Pick<GroupProfile, "groupID"> &
  Partial<Omit<GroupProfile, "selfInfo" | "lastMessage" | "groupCustomField">> & {
    groupCustomField?: readonly CustomField[];
    selfInfo?: Partial<OwnMembership>;
    lastMessage?: Partial<GroupProfile["lastMessage"]>;
  };

export function createGroupProfile(news: GroupNews): GroupProfile {
  const group: GroupProfile = {
    groupID: news.groupID,
    name: "",
    avatar: "",
    type: "",
    introduction: "",
    notification: "",
    ownerID: "",
    createTime: 0,
    selfInfo: {
      userID: "",
      role: "",
      nameCard: "",
      messageRemindType: "",
      joinTime: "",
      readedSequence: 0,
    },
    lastMessage: { lastTime: 0, lastSequence: 0, fromAccount: "", messageForShow: "" },
    nextMessageSeq: 0,
    memberCount: 0,
    maxMemberCount: 0,
    joinOption: "",
    inviteOption: "",
    groupCustomField: [],
    muteAllMembers: false,
    isSupportTopic: false,
    _lastRevokedTime: 0,
    _groupAtInfoList: [],
  };
  updateGroupProfile(group, news);
  return group;
}

/** Changes the record in place: conversations and screens hold the same one. */
export function updateGroupProfile(group: GroupProfile, news: GroupNews): void {
  // The nested records are taken out first, since a flat assignment would replace them whole: news
  // of `role` alone would lose `joinTime`.
  const { selfInfo = {}, lastMessage = {}, groupCustomField, ...fields } = news;
  Object.assign(group, omitUnknown(fields));
  Object.assign(group.selfInfo, omitUnknown(selfInfo));
  Object.assign(group.lastMessage, omitUnknown(lastMessage));
  if (groupCustomField) {
    const merged = mergeCustomFields(group.groupCustomField, groupCustomField);
    group.groupCustomField = merged as CustomField[];
  }
}

/**
 * `Object.assign` also copies keys whose value is `undefined`, so a field missing from an answer
 * would erase what is known. Only `undefined` is dropped: `false`, `0`, `""` and `null` pass and
 * do overwrite.
 */
function omitUnknown<Fields extends object>(fields: Fields): Partial<Fields> {
  return omitBy(fields, (value) => value === undefined);
}
