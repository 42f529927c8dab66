import { omitBy } from "es-toolkit";

import type { GroupMemberProfile } from "../../records.ts";

/** A member of whom nothing more is known than what is given. */
export function createGroupMember(
  fields: Pick<GroupMemberProfile, "userID"> & Partial<GroupMemberProfile>,
): GroupMemberProfile {
  return {
    avatar: "",
    nick: "",
    role: "",
    joinTime: "",
    nameCard: "",
    muteUntil: 0,
    memberCustomField: [],
    isOnline: false,
    ...omitBy(fields, (value) => value === undefined),
    userID: fields.userID,
  };
}
