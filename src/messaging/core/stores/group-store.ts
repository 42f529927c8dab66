import type { GroupProfile } from "../../records.ts";

/** The groups that the user has joined, by group ID. */
export class GroupStore {
  private readonly groups = new Map<string, GroupProfile>();

  getGroupMap(): Map<string, GroupProfile> {
    return this.groups;
  }

  getGroup(groupID: string): GroupProfile | undefined {
    return this.groups.get(groupID);
  }

  updateGroup(groupID: string, fields: Partial<GroupProfile>): void {
    const group = this.groups.get(groupID);
    if (group) Object.assign(group, fields);
  }
}
