/*
 * Types the bodies that travel for friends, friend applications, friend groups and the blacklist.
 * Each request carries `From_Account`, and changes to several accounts are mostly answered by one
 * entry per account, so a single answer can mix successes and failures. Long lists come in pages,
 * whose answers hold the index for the next request. These are types alone: nothing here checks a
 * body at run time.
 */
import type {
  FriendAddType,
  FriendApplicationType,
  FriendCheckType,
  FriendDeleteType,
  FriendGroupUpdate,
  FriendRelation,
  FriendResponse,
} from "./shared-values.ts";

export interface TaggedValue {
  Tag: string;
  /**
   * Its type depends on `Tag`, so readers must narrow it before use.
   */
  Value: unknown;
}

/**
 * The shared part of the per-account answers, which add their own fields to it by intersection.
 */
export interface AccountResult {
  To_Account: string;
  ResultCode: number;
  ResultInfo: string;
}

export interface AccountResults {
  ResultItem: AccountResult[];
}

export interface FriendsRequest {
  From_Account: string;
  /**
   * Takes `NextStartIndex` of the answer before: after a page with `CompleteFlag` 0 and
   * `NextStartIndex` 100, the next request carries 100.
   */
  StartIndex?: number;
  StandardSequence?: number;
  CustomSequence?: number;
}

export interface FriendsAnswer {
  UserDataItem: { To_Account: string; ValueItem: TaggedValue[] }[];
  /** 1 at the end, 0 when more follows. */
  CompleteFlag: 0 | 1;
  /** 0 on the last page: the next synchronisation starts there. */
  NextStartIndex: number;
  StandardSequence?: number;
  CustomSequence?: number;
  FriendNum?: number;
}

export interface SomeFriendsRequest {
  From_Account: string;
  To_Account: string[];
}

export interface SomeFriendsAnswer {
  InfoItem: (AccountResult & { Relation: FriendRelation; SnsProfileItem: TaggedValue[] })[];
}

export interface AddFriendsRequest {
  From_Account: string;
  AddFriendItem: {
    To_Account: string;
    AddSource?: string;
    AddWording?: string;
    GroupName?: string;
    Remark?: string;
  }[];
  /**
   * Stands once for the whole request, while source, wording, group and remark are set per
   * account.
   */
  AddType?: FriendAddType;
}

export interface DeleteFriendsRequest {
  From_Account: string;
  To_Account: string[];
  DeleteType?: FriendDeleteType;
}

export interface UpdateFriendsRequest {
  From_Account: string;
  UpdateItem: { To_Account: string; SnsItem: TaggedValue[] }[];
}

export interface CheckFriendsRequest {
  From_Account: string;
  To_Account: string[];
  CheckType?: FriendCheckType;
}

export interface CheckFriendsAnswer {
  InfoItem: (AccountResult & { Relation: FriendRelation })[];
}

export interface FriendApplicationsRequest {
  From_Account: string;
  PendencyType?: FriendApplicationType;
  MaxLimited?: number;
  StartTime?: number;
  LastSequence?: number;
}

export interface FriendApplicationRecord {
  To_Account: string;
  AddTime: number;
  AddSource: string;
  AddWording: string;
  Nick: string;
  Image: string;
  PendencyType: FriendApplicationType;
}

export interface FriendApplicationsAnswer {
  /** Always every open one: the client empties its list first. */
  PendencyItem: FriendApplicationRecord[];
  UnreadPendencyCount: number;
  StartTime?: number;
  CurrentSequence?: number;
}

export interface AnswerFriendApplicationsRequest {
  From_Account: string;
  ResponseFriendItem: { To_Account: string; ResponseAction: FriendResponse; Remark?: string }[];
}

export interface DeleteFriendApplicationRequest {
  From_Account: string;
  To_Account: string[];
  /**
   * Required here, unlike in the request that lists applications, so one request deletes
   * applications of a single type.
   */
  PendencyType: FriendApplicationType;
}

export interface ReadFriendApplicationsRequest {
  From_Account: string;
  /** Seconds. */
  LatestPendencyTimeStamp: number;
}

export interface FriendGroupsRequest {
  From_Account: string;
  LastSequence?: number;
  NeedFriend?: string;
}

export interface FriendGroupsAnswer {
  ResultItem: { GroupName: string; To_Account: string[]; FriendNumber: number }[];
}

export interface AddFriendGroupRequest {
  From_Account: string;
  /** One name. */
  GroupName: string[];
  To_Account?: string[];
}

export interface DeleteFriendGroupRequest {
  From_Account: string;
  GroupName: string[];
}

/** Changes either the members or the name. */
export interface UpdateFriendGroupRequest {
  From_Account: string;
  GroupOldName: string;
  /**
   * Both this and `UpdateGroupItem` are optional to the compiler, which therefore accepts both or
   * neither; the caller has to fill exactly one.
   */
  GroupNewName?: string;
  UpdateGroupItem?: { To_Account: string; UpdateType: FriendGroupUpdate }[];
}

export interface UpdateFriendGroupAnswer {
  /** A missing `ResultCode` counts as a failure here. */
  ResultItem?: (AccountResult & { UpdateType: FriendGroupUpdate })[];
}

export interface BlacklistRequest {
  From_Account: string;
  MaxLimited?: number;
  /**
   * Continues from `StartIndex` of the last answer. No `CompleteFlag` exists here, so that index
   * alone tells the end: 100 asks for another page, 0 stops.
   */
  StartIndex?: number;
  LastSequence?: number;
}

export interface BlacklistAnswer {
  BlackListItem: { To_Account: string; AddBlackTimeStamp: number }[];
  /** 0 on the last page. */
  StartIndex: number;
}

export interface ChangeBlacklistRequest {
  From_Account: string;
  To_Account: string[];
}

export interface AddToBlacklistAnswer {
  /**
   * The time comes with each result, so an entry like those of `BlackListItem` can be built
   * without reading the list again.
   */
  ResultItem: (AccountResult & { AddBlackTimeStamp: number })[];
}
