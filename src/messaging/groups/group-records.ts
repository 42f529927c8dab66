import type { GroupRecord, OnOff } from "../protocol/index.ts";
import { fromWireCustomFields } from "./custom-fields.ts";
import type { GroupNews } from "./group-profile.ts";

/** What a record of the service says of a group. Those for strangers lack some of the fields. */
export function readGroupRecord(record: Partial<GroupRecord>, groupID: string): GroupNews {
  return {
    groupID,
    name: record.Name,
    avatar: record.FaceUrl,
    type: record.Type,
    introduction: record.Introduction,
    notification: record.Notification,
    ownerID: record.Owner_Account,
    createTime: record.CreateTime,
    lastInfoTime: record.LastInfoTime,
    lastMessage: { lastTime: record.LastMsgTime },
    nextMessageSeq: record.NextMsgSeq,
    memberCount: record.MemberNum,
    maxMemberCount: record.MaxMemberNum,
    joinOption: record.ApplyJoinOption,
    inviteOption: record.InviteJoinOption,
    groupCustomField: fromWireCustomFields(record.AppDefinedData),
    muteAllMembers: isOn(record.MuteAllMember),
    isSupportTopic: record.SupportTopic === undefined ? undefined : record.SupportTopic === 1,
    _lastRevokedTime: record.LastRecallTime,
  };
}

function isOn(value: OnOff | undefined): boolean | undefined {
  return value === undefined ? undefined : value === "On";
}
