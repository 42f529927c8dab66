import { createProfile, mergeCustomFields, type TagValue } from "../users/profile-tags.ts";
import { CUSTOM_FRIEND_TAG_PREFIX, FriendTag } from "../protocol/index.ts";
import type { ProfileCustomField, UserProfile } from "../records.ts";

/** One of the user's friends. */
export interface FriendProfile {
  readonly userID: string;
  profile: UserProfile;
  source: string;
  wording: string;
  /** The name that the user has given to the friend. */
  remark: string;
  addTime: number;
  /** The names of the friend groups that the friend is in. */
  groupList: string[];
  friendCustomField: ProfileCustomField[];
}

const FIELDS_BY_TAG = new Map<string, "source" | "wording" | "remark" | "addTime">([
  [FriendTag.ADD_SOURCE, "source"],
  [FriendTag.ADD_WORDING, "wording"],
  [FriendTag.REMARK, "remark"],
  [FriendTag.ADD_TIME, "addTime"],
]);

export function createFriendProfile(
  userID: string,
  tags: readonly TagValue[] = [],
  profile = createProfile(userID, tags),
): FriendProfile {
  const friend = {
    userID,
    profile,
    source: "",
    wording: "",
    remark: "",
    addTime: 0,
    groupList: [],
    friendCustomField: [],
  };
  updateFriendProfile(friend, tags);
  return friend;
}

/** Fields that no tag speaks of stay as they are. */
export function updateFriendProfile(friend: FriendProfile, tags: readonly TagValue[]): void {
  for (const { tag, value } of tags) {
    const field = FIELDS_BY_TAG.get(tag);
    if (field) Object.assign(friend, { [field]: value });
    else if (tag === FriendTag.GROUP) friend.groupList = Array.isArray(value) ? [...value] : [];
    else if (tag.includes(CUSTOM_FRIEND_TAG_PREFIX)) {
      const changed = [{ key: tag, value }];
      friend.friendCustomField = mergeCustomFields(friend.friendCustomField, changed);
    }
  }
}
