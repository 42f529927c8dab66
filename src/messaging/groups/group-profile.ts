import { deepMerge } from "../core/shared/counting-merge.ts";
import { deepCopyWithMethods } from "../core/utils/deep-copy.ts";
import type { CustomField, GroupProfile, OwnMembership } from "../records.ts";
import { mergeCustomFields } from "../users/profile-tags.ts";

/** What has become known of a group. Whatever is left out stays as it is. */
export type GroupNews = Pick<GroupProfile, "groupID"> &
  Partial<Omit<GroupProfile, "selfInfo" | "lastMessage">> & {
    selfInfo?: Partial<OwnMembership>;
    lastMessage?: Partial<GroupProfile["lastMessage"]>;
  };

/** Services send these where they have nothing to say. */
const SAYS_NOTHING = ["", null, 0, Number.NaN];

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
  const { selfInfo, groupCustomField, ...fields } = deepCopyWithMethods(news);
  deepMerge(group, fields);
  deepMerge(group.selfInfo, selfInfo, [], SAYS_NOTHING);
  if (groupCustomField) {
    const merged = mergeCustomFields(group.groupCustomField, groupCustomField);
    group.groupCustomField = merged as CustomField[];
  }
}
