import type { GroupProfiles } from "./group-profiles.ts";
import type { JoinedGroups } from "./joined-groups.ts";

/** What the client can do with groups once the plug-in `Group` is installed. */
export interface GroupOperations
  extends Pick<JoinedGroups, "getGroupList">, Pick<GroupProfiles, "getGroupProfile"> {}
