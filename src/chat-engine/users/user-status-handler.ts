/*
 * Keeps the online statuses in the store in step with the conversation list while the switch is
 * on. A change of the list runs startToSubscribe, which picks the one-to-one partners not yet in
 * followedUserIDs and passes them on in groups to follow. That subscribes to them and fetches
 * their present status, while later changes arrive as events. The set of followed users is shared
 * by these steps: init and switching off empty it, and a failed request takes its users out again.
 */
import { chunk } from "es-toolkit";

import { EVENT, TYPES, type ChatInstance, type ChatResponse } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { getStorageItem, setStorageItem } from "../engine/display-switch-storage.ts";
import { UNSUB_USER } from "../store/user-store.ts";
import type { UsersOption } from "./user-service.ts";

/** The stored name of the user's switch. */
const DISPLAY_ONLINE_STATUS = "displayOnlineStatus";

/** The client takes no more of them at a time. */
const USERS_PER_SUBSCRIPTION = 100;

/** Follows who of the user's chat partners is online, as long as the user wants to see it. */
export class UserStatusHandler extends ClientAccess {
  /** Nobody is asked for twice, however often the conversation list changes until the answer is there. */
  private readonly followedUserIDs = new Set<string>();

  init(): void {
    // Users followed in an earlier session would otherwise be skipped as already known.
    this.followedUserIDs.clear();
    const { eventCenter } = this.getEngine();
    // Only a stored true turns the display on, so it is off for somebody who has not chosen yet.
    const isShown = getStorageItem(DISPLAY_ONLINE_STATUS) === true;
    this.store.update("user", "displayOnlineStatus", isShown);
    eventCenter.addEvent(EVENT.USER_STATUS_UPDATED, (statuses) =>
      this.store.update("user", "userStatusList", statuses),
    );
    this.store.watch("conversation", { conversationList: this.startToSubscribe });
  }

  /**
   * A missing option counts as false, so an empty object hides the status and stores that choice.
   */
  switchUserStatus({ displayOnlineStatus = false }: { displayOnlineStatus?: boolean }): void {
    // Has to come before startToSubscribe, which reads the switch from the store and would return
    // at once if it were still off.
    this.store.update("user", "displayOnlineStatus", displayOnlineStatus);
    setStorageItem(DISPLAY_ONLINE_STATUS, displayOnlineStatus);
    if (displayOnlineStatus) this.startToSubscribe();
    else void this.stopFollowing();
  }

  async getUserStatus(options: UsersOption): ReturnType<ChatInstance["getUserStatus"]> {
    const answer = await this.client.getUserStatus(options);
    const { successUserList } = answer.data;
    // An empty update would make the store forget the statuses it has, so it is left out.
    if (successUserList.length > 0) {
      this.store.update("user", "userStatusList", successUserList);
    }
    return answer;
  }

  async subscribeUserStatus(options: UsersOption): Promise<ChatResponse<unknown> | undefined> {
    // An empty list does not reach the client; the caller gets undefined instead of an answer.
    if (options.userIDList.length > 0) return this.client.subscribeUserStatus(options);

    console.warn("UserStatusHandler.subscribeUserStatus userID count:0");
    return undefined;
  }

  /** Without users it ends all subscriptions. */
  async unsubscribeUserStatus(
    { userIDList }: UsersOption = { userIDList: [] },
  ): ReturnType<ChatInstance["unsubscribeUserStatus"]> {
    const answer = await this.client.unsubscribeUserStatus({ userIDList });
    const failedUserIDs = new Set(answer.data.failureUserList.map(({ userID }) => userID));
    const endings = userIDList
      .filter((userID) => !failedUserIDs.has(userID))
      .map((userID) => ({ userID, statusType: UNSUB_USER }));
    // An empty list forgets everybody's status.
    this.store.update("user", "userStatusList", endings);
    return answer;
  }

  /**
   * An arrow function in a field, so that it keeps its "this" when the store calls it as a
   * watcher.
   */
  private readonly startToSubscribe = (): void => {
    // While the engine is not ready, nobody is marked as followed, so a later change of the list
    // picks the same users up.
    if (!this.store.getData("user", "displayOnlineStatus") || !this.getEngine().isReady()) return;

    // Group conversations are dropped, and the type's prefix is cut off the ID: "C2Cbob" becomes
    // "bob".
    const newUserIDs = this.store
      .getData("conversation", "conversationList")
      .filter(({ type }) => type === TYPES.CONV_C2C)
      .map(({ conversationID }) => conversationID.slice(TYPES.CONV_C2C.length))
      .filter((userID) => !this.followedUserIDs.has(userID));
    // For 250 new users this starts three independent requests of 100, 100 and 50; if one fails,
    // the others still count. Without new users the loop does nothing.
    for (const userIDList of chunk(newUserIDs, USERS_PER_SUBSCRIPTION))
      void this.follow(userIDList);
  };

  private async follow(userIDList: string[]): Promise<void> {
    // Runs before the first await, so a list change that comes while the requests are under way
    // already finds these users marked.
    for (const userID of userIDList) this.followedUserIDs.add(userID);
    try {
      // Both are needed: the subscription brings later changes, the query the status as it is now.
      await Promise.all([
        this.untilAnswered(() => this.subscribeUserStatus({ userIDList })),
        this.untilAnswered(() => this.getUserStatus({ userIDList })),
      ]);
    } catch (error) {
      // Makes these users new again, so that the next change of the list retries them.
      for (const userID of userIDList) this.followedUserIDs.delete(userID);
      console.warn(`UserStatusHandler could not follow ${userIDList.length} users.`, error);
    }
  }

  private async stopFollowing(): Promise<void> {
    // If the users stayed in the set, switching the display on again would find nobody to follow.
    this.followedUserIDs.clear();
    try {
      await this.unsubscribeUserStatus();
      // The user may have changed their mind meanwhile.
      this.startToSubscribe();
    } catch (error) {
      console.warn("UserStatusHandler could not end the subscriptions.", error);
    }
  }
}
