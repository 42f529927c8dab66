import type { FriendProfile } from "../../friends/friend-profile.ts";
import type { UserProfile } from "../../records.ts";

/** The profiles of the current user and of friends, and the friends themselves, by user ID. */
export class UserStore {
  private readonly userProfiles = new Map<string, UserProfile>();
  private readonly friends = new Map<string, FriendProfile>();

  getUserProfileMap(): Map<string, UserProfile> {
    return this.userProfiles;
  }

  getFriendMap(): Map<string, FriendProfile> {
    return this.friends;
  }

  getUserProfile(userID: string): UserProfile | undefined {
    return this.userProfiles.get(userID);
  }

  getFriend(userID: string): FriendProfile | undefined {
    return this.friends.get(userID);
  }
}
