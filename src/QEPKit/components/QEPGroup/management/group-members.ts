import { QEPChatEngine, type GroupMemberProfile } from "#chat-engine";
import type { TextIn } from "#texts";
import { sortBy } from "es-toolkit";

import type { TransferCandidate } from "../../../common/transfer-candidate.ts";

const { GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_MEMBER, GRP_MBR_ROLE_OWNER } =
  QEPChatEngine.getInstance().TYPES;

/** The listed members by what they may do. The owner is in neither of the first two. */
export interface MemberGroups {
  readonly admin: readonly GroupMemberProfile[];
  readonly member: readonly GroupMemberProfile[];
  /** Those who may not write now. */
  readonly muteMember: readonly GroupMemberProfile[];
}

export function groupMembers(members: readonly GroupMemberProfile[]): MemberGroups {
  const now = QEPChatEngine.getInstance().chat?.getServerTime() ?? Date.now();
  return {
    admin: members.filter(({ role }) => role === GRP_MBR_ROLE_ADMIN),
    member: members.filter(({ role }) => role === GRP_MBR_ROLE_MEMBER),
    muteMember: members.filter(({ muteUntil }) => muteUntil * 1000 > now),
  };
}

/** The owner, the administrators, and then the others as they came. */
export function leadersFirst(members: readonly GroupMemberProfile[]): GroupMemberProfile[] {
  return sortBy(members, [
    ({ role }) => role !== GRP_MBR_ROLE_OWNER,
    ({ role }) => role !== GRP_MBR_ROLE_ADMIN,
  ]);
}

export function nameOf({ nick, userID }: Pick<TransferCandidate, "nick" | "userID">): string {
  return nick || userID;
}

/** What is done with members who are chosen from a list. */
export type MemberAction =
  | "add"
  | "remove"
  | "addAdmin"
  | "removeAdmin"
  | "changeOwner"
  | "addMute"
  | "removeMute";

interface MemberPicker {
  readonly title: TextIn<"QEPGroup">;
  /** One member at a time. */
  readonly isRadio: boolean;
}

export const memberPickers: Readonly<Record<MemberAction, MemberPicker>> = {
  add: { title: "添加成员", isRadio: false },
  remove: { title: "删除成员", isRadio: false },
  addAdmin: { title: "新增管理员", isRadio: true },
  removeAdmin: { title: "移除管理员", isRadio: true },
  changeOwner: { title: "转让群组", isRadio: true },
  addMute: { title: "新增禁言用户", isRadio: true },
  removeMute: { title: "移除禁言用户", isRadio: true },
};

export interface ManagedMembers {
  /** The loaded ones. */
  readonly members: readonly GroupMemberProfile[];
  /** How many the group has. */
  readonly memberCount: number;
  readonly self: { readonly userID: string; readonly role: string };
  readonly friends: readonly TransferCandidate[];
}

export interface OfferedMembers {
  readonly list: readonly TransferCandidate[];
  /** How many there are to choose from, once all members are loaded. */
  readonly total: number;
}

/** Whom a picker offers for an action. */
export function offerMembers(
  action: MemberAction,
  { members, memberCount, self, friends }: ManagedMembers,
): OfferedMembers {
  const { admin, member, muteMember } = groupMembers(members);
  const others = members.filter(({ userID }) => userID !== self.userID);
  const otherCount = memberCount - 1;
  const withoutAdmins = otherCount - admin.length;

  switch (action) {
    case "add": {
      const memberIDs = new Set(members.map(({ userID }) => userID));
      const list = friends.filter(({ userID }) => !memberIDs.has(userID));
      return { list, total: list.length };
    }
    case "addAdmin":
      return { list: member, total: withoutAdmins };
    case "removeAdmin":
      return { list: admin, total: withoutAdmins };
    case "addMute": {
      const mutable = self.role === GRP_MBR_ROLE_OWNER ? others : member;
      const list = mutable.filter((candidate) => !muteMember.includes(candidate));
      return { list, total: otherCount - muteMember.length };
    }
    case "removeMute":
      return { list: muteMember, total: otherCount };
    default:
      return { list: others, total: otherCount };
  }
}
