/*
 * Describes the searches for messages, users, groups and group members, and derives which message
 * types can be searched. One table, in `readSearched`, feeds both the type `SearchedType` and the
 * list `SEARCHED_TYPES`, so the two can't drift apart. The answers share their paging fields
 * through `SearchAnswer`.
 */
import type { C2cMessageRecord, GroupMessageRecord } from "./message-records.ts";
import { ElementType, type GroupType } from "./shared-values.ts";

/**
 * Maps each element type to itself where the table says true and to `never` where it says false,
 * then joins the results: `MSG_TEXT` stays, `MSG_FACE` vanishes from the union.
 */
export type SearchedType = {
  [Type in ElementType]: ReturnType<typeof readSearched>[Type] extends true ? Type : never;
}[ElementType];

/**
 * The mark lets a bundler drop the call when nobody uses the list. The call may stand above the
 * functions because their declarations are hoisted.
 */
export const SEARCHED_TYPES = /* @__PURE__ */ listSearchedTypes();

/** On every page; an absent or empty cursor is the last one. */
interface SearchAnswer {
  TotalCount: number;
  Cursor?: string;
}

export interface SearchMessagesRequest {
  Count: number;
  KeywordList?: string[];
  /** Any or all of the keywords. */
  MatchType?: "or" | "and";
  SendUserIDList?: string[];
  MsgTypeList?: string[];
  /** Seconds. */
  StartTime?: number;
  EndTime?: number;
  Cursor?: string;
  /** One of these for a search within a conversation. */
  PeerAccount?: string;
  GroupID?: string;
}

export interface SearchMessagesAnswer extends SearchAnswer {
  ConversationMsgs: {
    Count: number;
    MsgList: (C2cMessageRecord | GroupMessageRecord)[];
    GroupID?: string;
    UserID?: string;
  }[];
}

interface KeywordSearch {
  Count: number;
  Keywords?: string[];
  /** 0 any, 1 all. */
  KeywordMatchType?: 0 | 1;
  Cursor?: string;
}

export interface SearchUsersRequest extends KeywordSearch {
  UserBirthStart?: number;
  UserBirthEnd?: number;
  Gender?: string;
}

export interface SearchUsersAnswer extends SearchAnswer {
  Users: { UserID: string; ProfileItems: { Tag: string; StrValue: string }[] }[];
}

export interface SearchGroupsRequest extends KeywordSearch {
  GroupType?: GroupType[];
}

export interface SearchGroupsAnswer extends SearchAnswer {
  Groups: {
    GroupID: string;
    GroupName: string;
    GroupType: GroupType;
    GroupFaceUrl: string;
    GroupIntroduction?: string;
    GroupMemberNum?: number;
    GroupOwnerTinyID?: string;
    GroupOwnerUserID?: string;
    GroupOwnerUserName?: string;
    GroupAddOption?: string;
    GroupInviteOption?: string;
  }[];
}

/**
 * Inherits the keywords and the `GroupType` filter; `GroupIdList` comes on top.
 */
export interface SearchGroupMembersRequest extends SearchGroupsRequest {
  GroupIdList?: string[];
}

export interface SearchGroupMembersAnswer extends SearchAnswer {
  GroupMembers: {
    GroupID: string;
    GroupName: string;
    GroupType: GroupType;
    GroupFaceUrl: string;
    GroupMemberUserID: string;
    GroupMemberUserName: string;
    GroupMemberNameCard: string;
    GroupMemberAvatar: string;
  }[];
}

function listSearchedTypes(): SearchedType[] {
  const isSearched = readSearched();
  const types = Object.values(ElementType);
  // The compiler takes the type predicate on trust; it holds because `SearchedType` reads the same
  // table. The order is that of `ElementType`, not of the table.
  return types.filter((type): type is SearchedType => isSearched[type]);
}

/** Whether people look for messages of a kind. A function, so that pages without a search leave it out. */
function readSearched() {
  // `as const` keeps the literals: as plain `boolean` no entry would extend `true`, and
  // `SearchedType` would be `never`. `satisfies` makes a new element type without an entry a
  // compile error.
  return {
    [ElementType.MSG_TEXT]: true,
    [ElementType.MSG_IMAGE]: true,
    [ElementType.MSG_AUDIO]: true,
    [ElementType.MSG_FILE]: true,
    [ElementType.MSG_VIDEO]: true,
    [ElementType.MSG_LOCATION]: true,
    [ElementType.MSG_CUSTOM]: true,
    [ElementType.MSG_MERGER]: true,
    [ElementType.MSG_FACE]: false,
    [ElementType.MSG_STREAM]: false,
    [ElementType.MSG_GRP_TIP]: false,
    [ElementType.MSG_GRP_SYS_NOTICE]: false,
  } as const satisfies Record<ElementType, boolean>;
}
