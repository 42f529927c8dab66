import { groupFields } from "./group-fields.ts";

/** The service answers only the fields that a request names. */
export const GROUP_BASE_INFO_FILTER = /* @__PURE__ */ groupFields
  .filter(([, { asked }]) => asked)
  .map(([, { wire }]) => wire);

/** Of the user in the list of joined groups. */
export const SELF_INFO_FILTER: readonly string[] = ["Role", "JoinTime", "MsgFlag", "MsgSeq"];
/** Of the user in a group's profile. */
export const MEMBER_INFO_FILTER: readonly string[] = [...SELF_INFO_FILTER, "NameCard"];
