import type { FriendGroup, FriendProfile } from "#messaging";

export type { FriendApplication, FriendGroup, FriendProfile } from "#messaging";

/** A friend group with its members; one who is no friend any more leaves an empty place. */
export type ShownFriendGroup = Pick<FriendGroup, "name" | "count"> & {
  readonly friendList: readonly (FriendProfile | undefined)[];
};
