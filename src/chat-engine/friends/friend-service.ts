import type { ChatResponse } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { FriendApplication, FriendGroup, FriendProfile } from "./friend-records.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
type FriendMap = ReadonlyMap<string, FriendProfile>;

/** Keeps the friends, the friend requests and the friend groups in the store. */
export class QEPFriendService extends EngineServiceBase {
  private static instance: QEPFriendService | undefined;

  readonly serv = "QEPFriendService";

  /** Every name on the screen asks for a remark, so the stored list is walked once, not each time. */
  private friendsByID: { readonly list: readonly FriendProfile[]; readonly map: FriendMap } = {
    list: [],
    map: new Map(),
  };

  static getInstance(): QEPFriendService {
    return (this.instance ??= new QEPFriendService());
  }

  init(): void {
    throw notBuiltYet("QEPFriendService.init");
  }

  /** By user ID, for those who are friends. The record has no prototype: "constructor" is a possible user ID. */
  getFriendRemark(userIDs: readonly string[]): Readonly<Record<string, string | undefined>> {
    const friends = this.getFriendsByID();
    const remarks = Object.create(null) as Record<string, string | undefined>;
    for (const userID of userIDs) {
      const friend = friends.get(userID);
      if (friend) remarks[userID] = friend.remark;
    }
    return remarks;
  }

  getFriendList(): Answer<FriendProfile[]> {
    throw notBuiltYet("QEPFriendService.getFriendList");
  }

  getFriendApplicationList(): Answer<{
    friendApplicationList: FriendApplication[];
    unreadCount: number;
  }> {
    throw notBuiltYet("QEPFriendService.getFriendApplicationList");
  }

  addFriend(_options: {
    readonly to: string;
    readonly source?: string;
    readonly wording?: string;
    readonly remark?: string;
    readonly groupName?: string;
    readonly type?: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.addFriend");
  }

  deleteFriend(_options: {
    readonly userIDList: readonly string[];
    readonly type?: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.deleteFriend");
  }

  checkFriend(_options: {
    readonly userIDList: readonly string[];
    readonly type?: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.checkFriend");
  }

  getFriendProfile(_options: { readonly userIDList: readonly string[] }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.getFriendProfile");
  }

  updateFriend(_options: {
    readonly userID: string;
    readonly remark?: string;
    readonly friendCustomField?: readonly object[];
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.updateFriend");
  }

  acceptFriendApplication(_options: {
    readonly userID: string;
    readonly remark?: string;
    readonly type?: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.acceptFriendApplication");
  }

  refuseFriendApplication(_userID: string): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.refuseFriendApplication");
  }

  deleteFriendApplication(_options: {
    readonly userID: string;
    readonly type: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.deleteFriendApplication");
  }

  setFriendApplicationRead(): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.setFriendApplicationRead");
  }

  createFriendGroup(_options: {
    readonly name: string;
    readonly userIDList?: readonly string[];
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.createFriendGroup");
  }

  deleteFriendGroup(_name: string): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.deleteFriendGroup");
  }

  addToFriendGroup(_options: {
    readonly name: string;
    readonly userIDList: readonly string[];
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.addToFriendGroup");
  }

  removeFromFriendGroup(_options: {
    readonly name: string;
    readonly userIDList: readonly string[];
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.removeFromFriendGroup");
  }

  renameFriendGroup(_options: {
    readonly oldName: string;
    readonly newName: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPFriendService.renameFriendGroup");
  }

  onFriendListUpdated(_friends: readonly FriendProfile[]): void {
    throw notBuiltYet("QEPFriendService.onFriendListUpdated");
  }

  onFriendApplicationListUpdated(_update: {
    readonly friendApplicationList: readonly FriendApplication[];
    readonly unreadCount?: number;
  }): void {
    throw notBuiltYet("QEPFriendService.onFriendApplicationListUpdated");
  }

  onFriendGroupListUpdated(_groups: readonly FriendGroup[]): void {
    throw notBuiltYet("QEPFriendService.onFriendGroupListUpdated");
  }

  private getFriendsByID(): FriendMap {
    const list = this.getEngine().QEPStore.getData("friend", "friendList");
    if (list !== this.friendsByID.list) {
      this.friendsByID = { list, map: new Map(list.map((friend) => [friend.userID, friend])) };
    }
    return this.friendsByID.map;
  }
}
