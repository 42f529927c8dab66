import { LatestCall } from "#common";
import { chunk } from "es-toolkit";

import { EVENT, type ChatResponse, type UserProfile } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";

const PROFILES_PER_REQUEST = 100;

/** Keeps the own profile in the store, and the names and pictures of the users who are blocked. */
export class QEPUserProfileHandler extends ClientAccess {
  /** The profiles for one blacklist may still be on their way when the next one comes. */
  private readonly blacklistUpdates = new LatestCall();

  init(): void {
    this.blacklistUpdates.cancel();
    const { eventCenter } = this.getEngine();
    eventCenter.addEvent(EVENT.PROFILE_UPDATED, (profiles) => this.onProfileUpdated(profiles));
    eventCenter.addEvent(EVENT.BLACKLIST_UPDATED, (userIDs) => this.onBlacklistUpdated(userIDs));
    void this.loadBlacklist();
  }

  async getMyProfile(): Promise<ChatResponse<UserProfile | undefined>> {
    const userID = this.getEngine().getMyUserID();
    const answer = await this.client.getMyProfile();
    // Somebody else may have logged in meanwhile.
    const isSameUser = userID === this.getEngine().getMyUserID();
    if (answer.data && isSameUser) this.store.update("user", "userProfile", answer.data);
    return answer;
  }

  private onProfileUpdated(profiles: readonly UserProfile[]): void {
    const { userID } = this.store.getData("user", "userProfile");
    const profile = profiles.find((changed) => changed.userID === userID);
    if (profile) this.store.update("user", "userProfile", profile);
  }

  /** Should a profile be missing, the list stays as it was. */
  private async onBlacklistUpdated(userIDs: readonly string[]): Promise<void> {
    const isLatest = this.blacklistUpdates.begin();
    try {
      const answers = await Promise.all(
        chunk(userIDs, PROFILES_PER_REQUEST).map((userIDList) =>
          this.client.getUserProfile({ userIDList }),
        ),
      );
      if (!isLatest()) return;

      const blockedUsers = answers.flatMap(({ data }) =>
        data.map(({ userID, nick, avatar }) => ({ userID, nick, avatar })),
      );
      this.store.update("user", "userBlacklist", blockedUsers);
    } catch (error) {
      console.warn("QEPUserProfileHandler could not load who is blocked.", error);
    }
  }

  private async loadBlacklist(): Promise<void> {
    const { client } = this;
    if (!client.isReady()) return;

    try {
      const { data: userIDs } = await client.getBlacklist();
      console.log(`QEPUserProfileHandler.init, getBlacklist count:${userIDs.length}`);
      if (userIDs.length > 0) await this.onBlacklistUpdated(userIDs);
    } catch (error) {
      console.warn("QEPUserProfileHandler.init could not load the blacklist.", error);
    }
  }
}
