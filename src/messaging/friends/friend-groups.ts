import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { FriendGroupUpdate, NEED_FRIENDS } from "../protocol/index.ts";
import type { ChatResponse, UserFailure } from "../records.ts";
import { splitResults } from "./account-results.ts";
import type { FriendListHandler } from "./friend-list.ts";

const GROUP_EXISTS = 2710;
const GROUP_NOT_FOUND = 2711;

interface GroupMembers {
  readonly name: string;
  readonly userIDList: readonly string[];
}

interface FriendGroupChange {
  readonly friendGroup: FriendGroup;
  readonly failureUserIDList: UserFailure[];
}

/** A list of friends under a name that the user has chosen. */
export class FriendGroup {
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
    removeItem(this.userIDList, userID);
    this.count = this.userIDList.length;
  }
}

/** The user's friend groups. Every friend's record also names the groups that the friend is in. */
export class FriendGroupHandler {
  private readonly groups = new Map<string, FriendGroup>();

  constructor(
    private readonly core: PluginCore,
    private readonly friendList: FriendListHandler,
  ) {
    const methodName = "getFriendGroupListFromCache";
    core.helper.registerApi({ apiName: "getFriendGroupList", context: this, methodName });
    for (const apiName of [
      "createFriendGroup",
      "deleteFriendGroup",
      "addToFriendGroup",
      "removeFromFriendGroup",
      "renameFriendGroup",
    ]) {
      core.helper.registerApi({ apiName, context: this });
    }
  }

  async getFriendGroupListFromCache(): Promise<ChatResponse<FriendGroup[]>> {
    return { code: 0, data: [...this.groups.values()] };
  }

  syncFriendGroupListFromServer(): Promise<void> {
    return this.attempt("syncFriendGroupListFromServer", async () => {
      const { ResultItem } = await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_get",
        data: { From_Account: this.userID, LastSequence: 0, NeedFriend: NEED_FRIENDS },
      });
      for (const { GroupName: name, To_Account } of ResultItem ?? []) {
        this.groups.set(name, new FriendGroup(name, [...(To_Account ?? [])]));
      }
    });
  }

  createFriendGroup({ name, userIDList }: GroupMembers): Promise<ChatResponse<FriendGroupChange>> {
    return this.attempt("createFriendGroup", async () => {
      this.checkIsFree(name);
      const { ResultItem } = await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_add",
        data: { From_Account: this.userID, GroupName: [name], To_Account: [...userIDList] },
      });
      const { succeeded, failureUserIDList } = splitResults(ResultItem);
      const friendGroup = new FriendGroup(name, []);
      this.groups.set(name, friendGroup);
      for (const { To_Account } of succeeded) this.addMember(friendGroup, To_Account);
      return { code: 0, data: { friendGroup, failureUserIDList } };
    });
  }

  deleteFriendGroup({ name }: { readonly name: string }): Promise<ChatResponse<FriendGroup>> {
    return this.attempt("deleteFriendGroup", async () => {
      const group = this.findGroup(name);
      await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_delete",
        data: { From_Account: this.userID, GroupName: [name] },
      });
      for (const userID of group.userIDList) removeItem(this.getGroupNames(userID), name);
      this.groups.delete(name);
      return { code: 0, data: group };
    });
  }

  addToFriendGroup(options: GroupMembers): Promise<ChatResponse<FriendGroupChange>> {
    return this.attempt("addToFriendGroup", () =>
      this.changeMembers(options, FriendGroupUpdate.ADD),
    );
  }

  removeFromFriendGroup(options: GroupMembers): Promise<ChatResponse<FriendGroupChange>> {
    return this.attempt("removeFromFriendGroup", () =>
      this.changeMembers(options, FriendGroupUpdate.DELETE),
    );
  }

  renameFriendGroup({
    oldName,
    newName,
  }: {
    readonly oldName: string;
    readonly newName: string;
  }): Promise<ChatResponse<FriendGroup>> {
    return this.attempt("renameFriendGroup", async () => {
      const group = this.findGroup(oldName);
      this.checkIsFree(newName);
      await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_update",
        data: { From_Account: this.userID, GroupOldName: oldName, GroupNewName: newName },
      });
      group.name = newName;
      this.groups.delete(oldName);
      this.groups.set(newName, group);
      for (const userID of group.userIDList) {
        const names = this.getGroupNames(userID);
        const index = names.indexOf(oldName);
        if (index !== -1) names[index] = newName;
      }
      return { code: 0, data: group };
    });
  }

  reset(): void {
    this.groups.clear();
  }

  private async changeMembers(
    { name, userIDList }: GroupMembers,
    UpdateType: FriendGroupUpdate,
  ): Promise<ChatResponse<FriendGroupChange>> {
    const friendGroup = this.findGroup(name);
    const { friendUserIdList } = this.friendList.partitionByIsFriend(userIDList);
    const { ResultItem = [] } = await this.core.common.buildAndSendPacket({
      servcmd: "sns.group_update",
      data: {
        From_Account: this.userID,
        GroupOldName: name,
        UpdateGroupItem: friendUserIdList.map((To_Account) => ({ To_Account, UpdateType })),
      },
    });
    const { succeeded, failureUserIDList } = splitResults(
      ResultItem,
      // Here, unlike elsewhere, a missing code is a failure.
      ({ ResultCode }) => ResultCode === 0,
    );
    for (const { To_Account: userID, UpdateType: type } of succeeded) {
      if (type === FriendGroupUpdate.ADD) this.addMember(friendGroup, userID);
      else this.removeMember(friendGroup, userID);
    }
    return { code: 0, data: { friendGroup, failureUserIDList } };
  }

  private addMember(group: FriendGroup, userID: string): void {
    group.addToUserIDList(userID);
    const names = this.getGroupNames(userID);
    if (!names.includes(group.name)) names.push(group.name);
  }

  private removeMember(group: FriendGroup, userID: string): void {
    group.removeFromUserIDList(userID);
    removeItem(this.getGroupNames(userID), group.name);
  }

  /** The list in the friend's own record; nobody else's changes matter. */
  private getGroupNames(userID: string): string[] {
    return this.core.appStore.userStore.getFriend(userID)?.groupList ?? [];
  }

  private get userID(): string {
    return this.core.common.getCurrentUserID();
  }

  private findGroup(name: string): FriendGroup {
    const group = this.groups.get(name);
    if (!group) throw new ChatError({ code: GROUP_NOT_FOUND });
    return group;
  }

  private checkIsFree(name: string): void {
    if (this.groups.has(name)) throw new ChatError({ code: GROUP_EXISTS });
  }

  /** Whatever worked is told to everybody. */
  private async attempt<Result>(operation: string, work: () => Promise<Result>): Promise<Result> {
    let result: Result;
    try {
      result = await work();
    } catch (error) {
      throw toChatError(operation, error);
    }
    const name = this.core.OuterEvent.FRIEND_GROUP_LIST_UPDATED;
    const data = [...this.groups.values()];
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
    return result;
  }
}

function removeItem(items: string[], item: string): void {
  const index = items.indexOf(item);
  if (index !== -1) items.splice(index, 1);
}
