export type ProfileValue = string | number;

export interface ProfilesRequest {
  From_Account: string;
  /** At most 100. */
  UserItem: { To_Account: string; StandardSequence?: number; CustomSequence?: number }[];
}

export interface ProfilesAnswer {
  /** Unknown users are left out; an empty `ProfileItem` counts as unknown too. */
  UserProfileItem: { To_Account: string; ProfileItem: { Tag: string; Value: ProfileValue }[] }[];
}

export interface SetProfileRequest {
  From_Account: string;
  /** Lower case here only. */
  ProfileItem: { tag: string; value: ProfileValue }[];
}
