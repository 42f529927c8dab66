import type { FriendApplication, FriendGroup, FriendProfile } from "#messaging";

import { SubStore } from "./sub-store.ts";

export interface FriendState {
  friendList: FriendProfile[];
  friendApplicationList: FriendApplication[];
  friendApplicationUnreadCount: number;
  friendGroupList: ShownFriendGroup[];
}

/** One who is no friend any more leaves an empty place. */
type ShownFriendGroup = Pick<FriendGroup, "name" | "count"> & {
  readonly friendList: readonly (FriendProfile | undefined)[];
};

export class FriendStore extends SubStore<FriendState> {
  constructor() {
    super(() => ({
      friendList: [],
      friendApplicationList: [],
      friendApplicationUnreadCount: 0,
      friendGroupList: [],
    }));
  }
}
