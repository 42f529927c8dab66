import type {
  FriendApplication,
  FriendProfile,
  ShownFriendGroup,
} from "../friends/friend-records.ts";
import { SubStore } from "./sub-store.ts";

export interface FriendState {
  friendList: FriendProfile[];
  friendApplicationList: FriendApplication[];
  friendApplicationUnreadCount: number;
  friendGroupList: ShownFriendGroup[];
}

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
