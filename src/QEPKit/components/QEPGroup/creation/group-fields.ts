import type { TextIn } from "#texts";

import type { NewGroupProfile } from "./new-group.ts";

type GroupText = TextIn<"QEPGroup">;

/** What can be changed about a new group on a page of its own. */
export interface GroupField {
  readonly label: GroupText;
  readonly title: GroupText;
  readonly placeholder?: GroupText;
}

export type GroupFieldKey = keyof Pick<NewGroupProfile, "name" | "groupID" | "type">;

export const groupFields: Readonly<Record<GroupFieldKey, GroupField>> = {
  name: { label: "群名称", title: "设置群名称", placeholder: "请输入群名称" },
  groupID: { label: "群ID", title: "设置群ID", placeholder: "请输入群ID" },
  /** Chosen from a list. */
  type: { label: "群类型", title: "选择群类型" },
};
