import type { GroupApplicationItem, GroupMemberProfile, GroupProfile } from "#messaging";

import { GroupModel } from "../models/group-model.ts";
import { SubStore, type UpdateValue } from "./sub-store.ts";

export interface GroupState {
  currentGroupID: string;
  /** Without fields while there is no current group. */
  currentGroup: GroupModel | Partial<GroupModel>;
  currentGroupAttributes: Readonly<Record<string, string>>;
  currentGroupCounters: Readonly<Record<string, number>>;
  currentGroupMemberList: GroupMemberProfile[];
  groupList: GroupModel[];
  /** The notices of the last batch. Reading them empties the list. */
  groupSystemNoticeList: object[];
  /** Who asks to join a group, where the user may answer. */
  groupApplicationList: readonly GroupApplicationItem[];
  /** The member list of the current group is complete. */
  isCompleted: boolean;
  offset: number;

  isShowCreateComponent?: boolean;
  isShowManageComponent?: boolean;
  isShowSelectComponent?: boolean;
}

export interface GroupChanges {
  currentGroup: GroupProfile | GroupModel;
  groupList: readonly (GroupProfile | GroupModel)[];
}

export class GroupStore extends SubStore<GroupState, GroupChanges> {
  constructor() {
    super(() => ({
      currentGroupID: "",
      currentGroup: {},
      currentGroupAttributes: {},
      currentGroupCounters: {},
      currentGroupMemberList: [],
      groupList: [],
      groupSystemNoticeList: [],
      groupApplicationList: [],
      isCompleted: false,
      offset: 0,
    }));
  }

  override update<Key extends keyof GroupState>(
    key: Key,
    value: UpdateValue<GroupState, GroupChanges, Key>,
  ): void {
    if (key === "currentGroup") {
      super.update("currentGroup", toModel(value as GroupChanges["currentGroup"]));
    } else if (key === "groupList") {
      super.update("groupList", (value as GroupChanges["groupList"]).map(toModel));
    } else {
      super.update(key, value);
    }
  }

  override getData<Key extends keyof GroupState>(key: Key): GroupState[Key] {
    const value = super.getData(key);
    if (key !== "groupSystemNoticeList") return value;

    const notices = [...(value as object[])];
    (value as object[]).length = 0;
    return notices as GroupState[Key];
  }
}

function toModel(group: GroupProfile | GroupModel): GroupModel {
  return group instanceof GroupModel ? group : new GroupModel(group);
}
