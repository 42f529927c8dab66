import type { GroupProfile } from "#messaging";

import { copyPublicFields } from "./public-fields.ts";

/** A joined group as the screens see it: the client's record with the attributes and counters that are known. */
export class GroupModel {
  declare groupID: string;
  declare type: string;
  declare name?: string;
  declare avatar?: string;
  declare selfInfo: GroupProfile["selfInfo"];
  declare lastMessage: object;
  [field: string]: unknown;

  groupAttributes: Readonly<Record<string, string>> = {};
  groupCounters: Readonly<Record<string, number>> = {};

  constructor(group: GroupProfile) {
    copyPublicFields(group, this);
  }
}
