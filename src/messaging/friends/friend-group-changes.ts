/*
 * Creates, deletes, renames and refills the user's friend groups on the service, then repeats the
 * outcome locally. The public methods run inside attempt, which turns errors into chat errors and
 * announces the group list after a success. Names are checked against the local groups first, then
 * one packet is sent, and local state changes once the answer has come, so a refused request
 * leaves it untouched. Membership is kept twice, in the group's userIDList and in the groupList of
 * the friend's record, and both have to change together.
 */
import { pull } from "es-toolkit";

import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { FriendGroupUpdate } from "../protocol/index.ts";
import type { ChatResponse, UserFailure } from "../records.ts";
import { splitResults } from "./account-results.ts";
import { FriendGroup, type FriendGroupHandler } from "./friend-groups.ts";
import type { FriendListHandler } from "./friend-list.ts";

const GROUP_EXISTS = 2710;
const GROUP_NOT_FOUND = 2711;

interface GroupMembers {
  readonly name: string;
  readonly userIDList: readonly string[];
}

/**
 * The group is the object that the handler keeps, not a copy, so whoever holds the answer sees
 * later changes in it.
 */
interface FriendGroupChange {
  readonly friendGroup: FriendGroup;
  readonly failureUserIDList: UserFailure[];
}

/** What the user does with friend groups. Few people have any, so this is loaded when the first one is changed. */
export class FriendGroupChanges {
  constructor(
    private readonly core: PluginCore,
    private readonly groups: FriendGroupHandler,
    private readonly friendList: FriendListHandler,
  ) {}

  createFriendGroup({ name, userIDList }: GroupMembers): Promise<ChatResponse<FriendGroupChange>> {
    return this.attempt("createFriendGroup", async () => {
      // Checked before the packet goes out, so a name in use costs no request.
      this.checkIsFree(name);
      const { ResultItem } = await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_add",
        data: { From_Account: this.userID, GroupName: [name], To_Account: [...userIDList] },
      });
      const { succeeded, failureUserIDList } = splitResults(ResultItem);
      // Starts empty because the service can refuse single users. If it accepts eve and refuses
      // zoe, count ends at 1 and zoe goes to failureUserIDList.
      const friendGroup = new FriendGroup(name, []);
      this.groups.add(friendGroup);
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
      // Clears the name from the members' records. The group's own userIDList is left alone, so
      // the answer still shows who was in it.
      for (const userID of group.userIDList) pull(this.getGroupNames(userID), [name]);
      this.groups.remove(name);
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
      // Renaming a group to the name it already has ends here too, because the group itself is
      // found under that name.
      this.checkIsFree(newName);
      await this.core.common.buildAndSendPacket({
        servcmd: "sns.group_update",
        data: { From_Account: this.userID, GroupOldName: oldName, GroupNewName: newName },
      });
      // The handler's map is keyed by name, so the group has to leave under the old name and come
      // back under the new one. This also moves it to the end of the list.
      this.groups.remove(oldName);
      group.name = newName;
      this.groups.add(group);
      for (const userID of group.userIDList) {
        const names = this.getGroupNames(userID);
        const index = names.indexOf(oldName);
        // Replaced in place, so the name keeps its position among the friend's groups. With an
        // index of -1 the record never had the old name, and nothing is added.
        if (index !== -1) names[index] = newName;
      }
      return { code: 0, data: group };
    });
  }

  private async changeMembers(
    { name, userIDList }: GroupMembers,
    UpdateType: FriendGroupUpdate,
  ): Promise<ChatResponse<FriendGroupChange>> {
    const friendGroup = this.findGroup(name);
    // IDs that belong to no friend are left out of the request.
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
    // The direction is read from the UpdateType in the answer, so the service has to send it back
    // with each item. A value other than ADD removes the user.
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
    // pull changes the array itself. A filtered copy would never reach the friend's record.
    pull(this.getGroupNames(userID), [group.name]);
  }

  /** The list in the friend's own record; nobody else's changes matter. */
  private getGroupNames(userID: string): string[] {
    // Without a record the callers get a fresh array, and what they change in it goes nowhere, so
    // they need no check of their own.
    return this.core.appStore.userStore.getFriend(userID)?.groupList ?? [];
  }

  private get userID(): string {
    return this.core.common.getCurrentUserID();
  }

  private findGroup(name: string): FriendGroup {
    const group = this.groups.find(name);
    if (!group) throw new ChatError({ code: GROUP_NOT_FOUND });
    return group;
  }

  private checkIsFree(name: string): void {
    if (this.groups.find(name)) throw new ChatError({ code: GROUP_EXISTS });
  }

  /** Whatever worked is told to everybody. */
  private async attempt<Result>(operation: string, work: () => Promise<Result>): Promise<Result> {
    let result: Result;
    try {
      result = await work();
    } catch (error) {
      throw toChatError(operation, error);
    }
    // Stands after the try, so an error from announcing the list is not wrapped as a failure of
    // the operation.
    this.groups.emitList();
    return result;
  }
}
