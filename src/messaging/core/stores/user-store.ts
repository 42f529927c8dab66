import type { UserProfile } from "../../records.ts";

/** The profiles of the current user and of friends, and the friends themselves, by user ID. */
export class UserStore {
  private readonly userProfiles = new Map<string, UserProfile>();
  private readonly friends = new Map<string, object>();

  getUserProfileMap(): Map<string, UserProfile> {
    return this.userProfiles;
  }

  getFriendMap(): Map<string, object> {
    return this.friends;
  }

  getUserProfile(userID: string): UserProfile | undefined {
    return this.userProfiles.get(userID);
  }

  getFriend(userID: string): object | undefined {
    return this.friends.get(userID);
  }
}
