/*
 * Gathers, in types alone, the group methods that a client offers. `GroupOperations` picks single
 * methods from the types that declare them, so a signature is changed there and follows here. What
 * isn't picked stays out of the client's type: `getGroupProfileAdvance` is public in
 * `GroupProfiles`, yet callers of the client don't see it.
 */
import type { ChatResponse, GroupProfile } from "../records.ts";
import type { GroupApplications } from "./applications.ts";
import type { AttributeRequests } from "./attributes/attribute-requests.ts";
import type { CounterRequests } from "./counters/counter-requests.ts";
import type { GroupAdministration } from "./group-administration.ts";
import type { GroupProfiles } from "./group-profiles.ts";
import type { GroupMembership, JoinGroupOptions } from "./joining-and-leaving.ts";
import type { JoinedGroups } from "./joined-groups.ts";
import type { LiveGroupActions } from "./live/live-group-actions.ts";
import type { GroupMemberChanges } from "./members/member-changes.ts";
import type { GroupMemberList } from "./members/member-list.ts";

/** What the client can do with groups once the plug-in `Group` is installed. */
export interface GroupOperations
  extends
    Pick<JoinedGroups, "getGroupList">,
    Pick<GroupProfiles, "getGroupProfile">,
    Pick<GroupMembership, "quitGroup" | "dismissGroup" | "getGroupOnlineMemberCount">,
    Pick<
      GroupAdministration,
      "createGroup" | "searchGroupByID" | "updateGroupProfile" | "changeGroupOwner"
    >,
    Pick<GroupApplications, "getGroupApplicationList" | "handleGroupApplication">,
    Pick<GroupMemberList, "getGroupMemberList" | "getGroupMemberProfile">,
    Pick<
      GroupMemberChanges,
      | "addGroupMember"
      | "deleteGroupMember"
      | "setGroupMemberMuteTime"
      | "setGroupMemberRole"
      | "setGroupMemberNameCard"
      | "setGroupMemberCustomField"
    >,
    Pick<LiveGroupActions, "markGroupMemberList">,
    Pick<
      AttributeRequests,
      "getGroupAttributes" | "initGroupAttributes" | "setGroupAttributes" | "deleteGroupAttributes"
    >,
    Pick<
      CounterRequests,
      "getGroupCounters" | "setGroupCounters" | "increaseGroupCounter" | "decreaseGroupCounter"
    > {
  /**
   * Written out instead of picked from `GroupMembership`, so that callers are promised the status
   * and the group and no more. An answer may still carry other fields: that of a live group also
   * brings `longPollingKey` and `startSequence`.
   */
  joinGroup(
    options: JoinGroupOptions,
  ): Promise<ChatResponse<{ status: string; group: GroupProfile }>>;
}
