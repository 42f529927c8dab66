import type { UserProfile } from "#messaging";

export interface FriendProfile {
  readonly userID: string;
  readonly profile: UserProfile;
  readonly source: string;
  readonly wording: string;
  readonly remark: string;
  readonly addTime: number;
  readonly groupList: readonly string[];
  readonly friendCustomField: readonly { readonly key: string; readonly value: unknown }[];
}

export interface FriendApplication {
  readonly userID: string;
  readonly nick: string;
  readonly avatar: string;
  readonly time: number;
  readonly source: string;
  readonly wording: string;
  /** Who asked whom: one of the client's "SNS_APPLICATION_SENT_…" constants. */
  readonly type: string;
}

export interface FriendGroup {
  readonly name: string;
  readonly count: number;
  readonly userIDList: readonly string[];
}

/** A friend group with its members; one who is no friend any more leaves an empty place. */
export type ShownFriendGroup = Omit<FriendGroup, "userIDList"> & {
  readonly friendList: readonly (FriendProfile | undefined)[];
};
