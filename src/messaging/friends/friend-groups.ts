/*
 * Keeps the user's friend groups in memory and announces the whole list when it changes. A
 * synchronisation fills the map from the service, and afterwards the two handlers for added and
 * removed friends keep it in step with the friendships. Changes that the user makes live in a
 * class that is imported on demand; it works on the same map through find, add, remove and
 * emitList, and has to call emitList itself, since add and remove announce nothing.
 */
import { pull } from "es-toolkit";

import { EVENT } from "../core/events/event-names.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { NEED_FRIENDS } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { FriendListHandler } from "./friend-list.ts";

/** A list of friends under a name that the user has chosen. */
export class FriendGroup {
  /**
   * Follows the length of userIDList. Both methods below set it again, so changing the array
   * directly would leave it stale.
   */
  count: number;

  constructor(
    public name: string,
    readonly userIDList: string[],
  ) {
    this.count = userIDList.length;
  }

  addToUserIDList(userID: string): void {
    if (!this.userIDList.includes(userID)) this.userIDList.push(userID);
    this.count = this.userIDList.length;
  }

  removeFromUserIDList(userID: string): void {
    pull(this.userIDList, [userID]);
    this.count = this.userIDList.length;
  }
}

/** The user's friend groups. Every friend's record also names the groups that the friend is in. */
export class FriendGroupHandler {
  /**
   * Keyed by the group's name, so a group must not be renamed while it is in here.
   */
  private readonly groups = new Map<string, FriendGroup>();

  constructor(
    private readonly core: PluginCore,
    friendList: FriendListHandler,
  ) {
    const methodName = "getFriendGroupListFromCache";
    core.helper.registerApi({ apiName: "getFriendGroupList", context: this, methodName });
    core.helper.registerLateApi({
      apiNames: [
        "createFriendGroup",
        "deleteFriendGroup",
        "addToFriendGroup",
        "removeFromFriendGroup",
        "renameFriendGroup",
      ],
      // The import happens inside load, so the module isn't needed before then. The new object
      // gets this handler and so shares its groups.
      load: async () => {
        const { FriendGroupChanges } = await import("./friend-group-changes.ts");
        return new FriendGroupChanges(core, this, friendList);
      },
    });
  }

  async getFriendGroupListFromCache(): Promise<ChatResponse<FriendGroup[]>> {
    return { code: 0, data: [...this.groups.values()] };
  }

  async syncFriendGroupListFromServer(): Promise<void> {
    const { common } = this.core;
    try {
      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.group_get",
        data: {
          From_Account: common.getCurrentUserID(),
          LastSequence: 0,
          NeedFriend: NEED_FRIENDS,
        },
      });
      for (const { GroupName, To_Account } of ResultItem ?? []) {
        // Replaces a group of the same name. The array is copied because FriendGroup keeps and
        // changes the one it is given.
        this.add(new FriendGroup(GroupName, [...(To_Account ?? [])]));
      }
    } catch (error) {
      throw toChatError("syncFriendGroupListFromServer", error);
    }
    this.emitList();
  }

  /** Whoever is no friend any more is in no group either. */
  handleFriendsRemoved(userIDs: readonly string[]): void {
    // Picked before anybody is removed, since afterwards the groups concerned could no longer be
    // told from the others.
    const concerned = [...this.groups.values()].filter(({ userIDList }) =>
      userIDs.some((userID) => userIDList.includes(userID)),
    );
    for (const group of concerned) {
      for (const userID of userIDs) group.removeFromUserIDList(userID);
    }
    if (concerned.length > 0) this.emitList();
  }

  /** A friend request may have named a group for the new friend. */
  handleFriendsAdded(userIDs: readonly string[]): void {
    const { userStore } = this.core.appStore;
    let hasChanged = false;
    for (const userID of userIDs) {
      for (const name of userStore.getFriend(userID)?.groupList ?? []) {
        // A name that is not known yet makes a new group, which enters the map only after it has
        // its first member.
        const group = this.groups.get(name) ?? new FriendGroup(name, []);
        // Already a member, so this name alone causes no event.
        if (group.userIDList.includes(userID)) continue;

        group.addToUserIDList(userID);
        this.add(group);
        hasChanged = true;
      }
    }
    if (hasChanged) this.emitList();
  }

  find(name: string): FriendGroup | undefined {
    return this.groups.get(name);
  }

  add(group: FriendGroup): void {
    this.groups.set(group.name, group);
  }

  remove(name: string): void {
    this.groups.delete(name);
  }

  emitList(): void {
    const name = EVENT.FRIEND_GROUP_LIST_UPDATED;
    // A new array each time, but with the same group objects inside.
    const data = [...this.groups.values()];
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }

  reset(): void {
    this.groups.clear();
  }
}
