import { ErrorCode, GroupRole, GroupType, InviteOption } from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";
import type { Group, GroupMember } from "./groups.ts";

const { GRP_MBR_ROLE_OWNER, GRP_MBR_ROLE_ADMIN } = GroupRole;

/** The owner and the admins decide about other members. */
export function isManager({ role }: GroupMember): boolean {
  return role === GRP_MBR_ROLE_OWNER || role === GRP_MBR_ROLE_ADMIN;
}

export function isOwner({ role }: GroupMember): boolean {
  return role === GRP_MBR_ROLE_OWNER;
}

/** In a private group all members look after its name and notice. */
export function canEditProfile({ type }: Group, member: GroupMember): boolean {
  return isManager(member) || type === GroupType.GRP_WORK;
}

/** Nobody is pulled into a live group. */
export function canInvite({ type, inviteOption }: Group, member: GroupMember): boolean {
  if (type === GroupType.GRP_AVCHATROOM) return false;
  return isManager(member) || inviteOption !== InviteOption.DISABLE_INVITE;
}

/** Removing and muting: owners may do it to everybody else, admins to ordinary members. */
export function canManage(member: GroupMember, other: GroupMember): boolean {
  return isOwner(member) ? !isOwner(other) : isManager(member) && !isManager(other);
}

/** For everything that a member writes. Owner and admins go on when all are muted. */
export function refuseMuted(group: Group, member: GroupMember): void {
  if (isMuted(group, member)) throw new Refusal(ErrorCode.SENDER_MUTED);
}

export function isMuted(group: Group, member: GroupMember): boolean {
  const isMutedWithAll = group.isMuted && !isManager(member);
  return isMutedWithAll || member.mutedUntil * 1000 > Date.now();
}

export function demand(isAllowed: boolean): void {
  if (!isAllowed) throw new Refusal(ErrorCode.NOT_ALLOWED);
}
