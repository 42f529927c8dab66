import type { ChatResponse, GroupProfile } from "#messaging";

type Answer<Data> = Promise<ChatResponse<Data>>;
type MemberChange<Fields> = (
  options: Fields & { readonly groupID: string; readonly userID: string },
) => Answer<{ group?: GroupProfile; member: GroupMember }>;

export interface GroupMember {
  readonly userID: string;
  readonly avatar: string;
  readonly nick: string;
  readonly role: string;
  readonly joinTime: number | "";
  readonly nameCard: string;
  readonly muteUntil: number;
  readonly memberCustomField: readonly CustomField[];
}

interface CustomField {
  readonly key: string;
  readonly value: string;
}

interface GroupUsers {
  readonly groupID: string;
  readonly userIDList: readonly string[];
}

interface GroupKeys {
  readonly groupID: string;
  readonly keyList: readonly string[];
}

type Attributes = Readonly<Record<string, string>>;
type AttributeChange = (options: {
  readonly groupID: string;
  readonly groupAttributes: Attributes;
}) => Answer<{ groupAttributes: Attributes }>;

type Counters = Readonly<Record<string, number>>;
type CounterStep = (options: {
  readonly groupID: string;
  readonly key: string;
  readonly value: number;
}) => Answer<{ counters: Counters }>;

/** What the client offers once it knows the members of groups, and what is set and counted in them. */
export interface GroupDetailOperations {
  getGroupMemberList(options: {
    readonly groupID: string;
    readonly offset?: number;
    readonly count?: number;
    readonly role?: string;
  }): Answer<{ memberList: GroupMember[]; offset: number }>;
  getGroupMemberProfile(options: GroupUsers): Answer<{ memberList: GroupMember[] }>;
  addGroupMember(options: GroupUsers): Answer<{
    group?: GroupProfile;
    successUserIDList: string[];
    failureUserIDList: string[];
    existedUserIDList: string[];
    overLimitUserIDList: string[];
  }>;
  deleteGroupMember(
    options: GroupUsers & { readonly reason?: string },
  ): Answer<{ group?: GroupProfile; userIDList: string[] }>;
  setGroupMemberMuteTime: MemberChange<{ readonly muteTime: number }>;
  setGroupMemberRole: MemberChange<{ readonly role: string }>;
  setGroupMemberNameCard: MemberChange<{ readonly nameCard: string }>;
  setGroupMemberCustomField: MemberChange<{ readonly memberCustomField: readonly CustomField[] }>;
  markGroupMemberList(
    options: GroupUsers & { readonly markType: number; readonly enableMark: boolean },
  ): Answer<object>;

  initGroupAttributes: AttributeChange;
  setGroupAttributes: AttributeChange;
  deleteGroupAttributes(options: GroupKeys): Answer<{ keyList: string[] }>;
  getGroupAttributes(options: GroupKeys): Answer<{ groupAttributes: Attributes }>;

  setGroupCounters(options: {
    readonly groupID: string;
    readonly counters: Counters;
  }): Answer<{ counters: Counters }>;
  increaseGroupCounter: CounterStep;
  decreaseGroupCounter: CounterStep;
  getGroupCounters(
    options: Pick<GroupKeys, "groupID"> & Partial<GroupKeys>,
  ): Answer<{ counters: Counters }>;
}
