/*
 * Holds the data of the form for a new group and turns it into a group. A profile starts from
 * emptyGroupProfile, changes its type through ofType and goes to GroupCreation.create, which
 * shapes the request and also joins live groups. Afterwards findLeftOut compares the people
 * invited with those who are really members.
 */
import { QEPChatEngine, QEPGroupService } from "#chat-engine";

import type { TransferCandidate } from "../../../common/transfer-candidate.ts";
import { findGroupType } from "../group-types.ts";

const { GRP_AVCHATROOM, GRP_COMMUNITY, GRP_WORK } = QEPChatEngine.getInstance().TYPES;

export interface NewGroupProfile {
  readonly groupID: string;
  readonly name: string;
  readonly type: string;
  readonly avatar: string;
  readonly introduction: string;
  readonly notification: string;
  readonly memberList: readonly TransferCandidate[];
  readonly isSupportTopic: boolean;
}

export type CreatedGroup = Awaited<ReturnType<QEPGroupService["createGroup"]>>["data"]["group"];

/**
 * Starts as a work group, with the picture that belongs to that type.
 */
export function emptyGroupProfile(memberList: readonly TransferCandidate[] = []): NewGroupProfile {
  return {
    groupID: "",
    name: "",
    ...ofType(GRP_WORK),
    introduction: "",
    notification: "",
    memberList,
    isSupportTopic: false,
  };
}

/** A group looks like its type. */
export function ofType(type: string): Pick<NewGroupProfile, "type" | "avatar"> {
  // Type and avatar come together, so spreading the result over a profile can't leave the picture
  // of the former type. A type that isn't found gets an empty avatar.
  return { type, avatar: findGroupType(type)?.icon ?? "" };
}

/** The service numbers communities itself. */
export function canChooseID({ type }: Pick<NewGroupProfile, "type">): boolean {
  return type !== GRP_COMMUNITY;
}

/** One filled-in form. However often it is confirmed, it makes one group. */
export class GroupCreation {
  /** A live group that exists but whose creator could not join it yet. */
  private unjoinedGroup: CreatedGroup | undefined;

  async create(profile: NewGroupProfile): Promise<CreatedGroup> {
    const groups = QEPGroupService.getInstance();
    // At a retry the group kept from before is used, and the profile handed in is not sent again.
    const group = this.unjoinedGroup ?? (await groups.createGroup(toRequest(profile))).data.group;
    if (group.type === GRP_AVCHATROOM) {
      // Kept before joining: if joinGroup rejects, create rejects too, and the next call finds the
      // group here and only has to join it.
      this.unjoinedGroup = group;
      await groups.joinGroup({ groupID: group.groupID, applyMessage: "" });
    }
    return group;
  }
}

/** Whom the service didn't let into the new group. */
export async function findLeftOut(
  { groupID, memberCount }: CreatedGroup,
  invited: readonly TransferCandidate[],
): Promise<readonly TransferCandidate[]> {
  // The creator is a member too. With three invited, a count of 4 means that all are in, and the
  // service needn't be asked; a count of 3 means that somebody is missing.
  if (memberCount > invited.length) return [];

  const userIDList = invited.map(({ userID }) => userID);
  const groups = QEPGroupService.getInstance();
  try {
    const { data } = await groups.getGroupMemberProfile({ groupID, userIDList });
    // Only those who got in are expected in the answer, so whoever was invited and isn't in it was
    // left out.
    const members = new Set(data.memberList.map(({ userID }) => userID));
    return invited.filter(({ userID }) => !members.has(userID));
  } catch (error) {
    // The group exists by now, so a failed question doesn't reject. The caller gets the same empty
    // list as when nobody was left out.
    console.warn(`Who is in the new group ${groupID} could not be asked.`, error);
    return [];
  }
}

function toRequest(profile: NewGroupProfile) {
  // The ID is taken out of the rest, or the spread below would send it for communities as well.
  const { groupID, memberList, ...rest } = profile;
  return {
    ...rest,
    ...(canChooseID(profile) ? { groupID } : {}),
    memberList: memberList.map(({ userID }) => ({ userID })),
  };
}
