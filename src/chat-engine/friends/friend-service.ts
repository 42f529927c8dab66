/*
 * Fills the friend part of the store from two sources, a first load at login and the client's
 * events, which both end in the same update handlers. Groups name their members by ID only, so
 * they are joined with the stored friends; groups that come while no friend is known wait for the
 * next friend list. The other operations go straight to the client and write nothing to the store
 * themselves. The engine has to call init at each login, since that registers the handlers and
 * starts the load.
 */
import {
  EVENT,
  type ChatInstance,
  type ChatResponse,
  type FriendApplicationList,
  type FriendGroup,
  type FriendProfile,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";

type FriendMap = ReadonlyMap<string, FriendProfile>;

/** Keeps the friends, the friend requests and the friend groups in the store. */
export class QEPFriendService extends ClientAccess {
  private static instance: QEPFriendService | undefined;

  readonly serv = "QEPFriendService";

  /** These came before the friends who are in them. */
  private tobeUpdatedFriendGroupList: readonly FriendGroup[] = [];
  /** Every name on the screen asks for a remark, so the stored list is walked once, not each time. */
  private friendsByID: { readonly list: readonly FriendProfile[]; readonly map: FriendMap } = {
    list: [],
    map: new Map(),
  };

  static getInstance(): QEPFriendService {
    return (this.instance ??= new QEPFriendService());
  }

  /** At every login of the engine. */
  init(): void {
    // The instance outlives a user, so groups still waiting for the last user's friends must not
    // reach the next one.
    this.tobeUpdatedFriendGroupList = [];
    const { eventCenter } = this.getEngine();
    eventCenter.addEvent(EVENT.FRIEND_LIST_UPDATED, (friends) => this.onFriendListUpdated(friends));
    eventCenter.addEvent(EVENT.FRIEND_APPLICATION_LIST_UPDATED, (update) =>
      this.onFriendApplicationListUpdated(update),
    );
    eventCenter.addEvent(EVENT.FRIEND_GROUP_LIST_UPDATED, (groups) =>
      this.onFriendGroupListUpdated(groups),
    );
    // Not awaited, so init returns before the lists are there. The handlers are registered first,
    // so events that arrive during the load are not missed.
    void this.loadLists();
  }

  /** By user ID, for those who are friends. The record has no prototype: "constructor" is a possible user ID. */
  getFriendRemark(userIDs: readonly string[]): Readonly<Record<string, string | undefined>> {
    const friends = this.getFriendsByID();
    const remarks = Object.create(null) as Record<string, string | undefined>;
    for (const userID of userIDs) {
      const friend = friends.get(userID);
      // The test is on the friend, not on the remark: a friend with an empty remark gets "", a
      // stranger gets no entry.
      if (friend) remarks[userID] = friend.remark;
    }
    return remarks;
  }

  /**
   * Being async, this and the operations below turn even a synchronous throw into a rejected
   * promise. As arrow fields, most of them also keep their "this" when passed on alone.
   */
  readonly getFriendList: ChatInstance["getFriendList"] = async () => this.client.getFriendList();

  readonly getFriendApplicationList: ChatInstance["getFriendApplicationList"] = async () =>
    this.client.getFriendApplicationList();

  readonly addFriend: ChatInstance["addFriend"] = async (options) => this.client.addFriend(options);

  readonly deleteFriend: ChatInstance["deleteFriend"] = async (options) =>
    this.client.deleteFriend(options);

  readonly checkFriend: ChatInstance["checkFriend"] = async (options) =>
    this.client.checkFriend(options);

  readonly getFriendProfile: ChatInstance["getFriendProfile"] = async (options) =>
    this.client.getFriendProfile(options);

  readonly updateFriend: ChatInstance["updateFriend"] = async (options) =>
    this.client.updateFriend(options);

  readonly acceptFriendApplication: ChatInstance["acceptFriendApplication"] = async (options) =>
    this.client.acceptFriendApplication(options);

  async refuseFriendApplication(userID: string): Promise<ChatResponse<object>> {
    return this.client.refuseFriendApplication({ userID });
  }

  readonly deleteFriendApplication: ChatInstance["deleteFriendApplication"] = async (options) =>
    this.client.deleteFriendApplication(options);

  readonly setFriendApplicationRead: ChatInstance["setFriendApplicationRead"] = async () =>
    this.client.setFriendApplicationRead();

  readonly createFriendGroup: ChatInstance["createFriendGroup"] = async (options) =>
    this.client.createFriendGroup(options);

  async deleteFriendGroup(name: string): Promise<ChatResponse<FriendGroup>> {
    return this.client.deleteFriendGroup({ name });
  }

  readonly addToFriendGroup: ChatInstance["addToFriendGroup"] = async (options) =>
    this.client.addToFriendGroup(options);

  readonly removeFromFriendGroup: ChatInstance["removeFromFriendGroup"] = async (options) =>
    this.client.removeFromFriendGroup(options);

  readonly renameFriendGroup: ChatInstance["renameFriendGroup"] = async (options) =>
    this.client.renameFriendGroup(options);

  onFriendListUpdated(friends: readonly FriendProfile[]): void {
    // The copy is a new array even if the client hands over the same one again, so getFriendsByID
    // can tell by identity that its map is out of date.
    this.store.update("friend", "friendList", [...friends]);
    // Has to follow the store update, because the waiting groups are joined with the stored
    // friends.
    this.updatedFriendGroupList(this.tobeUpdatedFriendGroupList);
  }

  onFriendApplicationListUpdated({
    friendApplicationList,
    unreadCount,
  }: FriendApplicationList): void {
    this.store.update("friend", "friendApplicationList", friendApplicationList);
    this.store.update("friend", "friendApplicationUnreadCount", unreadCount);
  }

  onFriendGroupListUpdated(groups: readonly FriendGroup[]): void {
    // Without friends every place in the groups would be undefined. Only the latest groups wait;
    // they replace those kept before.
    if (this.getFriendsByID().size > 0) this.updatedFriendGroupList(groups);
    else this.tobeUpdatedFriendGroupList = groups;
  }

  /** An empty list changes nothing. */
  private updatedFriendGroupList(groups: readonly FriendGroup[]): void {
    // When no groups are waiting, onFriendListUpdated passes an empty list, and storing it would
    // wipe the groups on the screen.
    if (groups.length === 0) return;

    const friends = this.getFriendsByID();
    // With bob and carol in userIDList and only bob a friend, friendList is [bob, undefined]. The
    // count is passed on as it came, so it can exceed the friends found.
    const shownGroups = groups.map(({ userIDList, ...group }) => ({
      ...group,
      friendList: userIDList.map((userID) => friends.get(userID)),
    }));
    this.store.update("friend", "friendGroupList", shownGroups);
    // If they went on waiting, the next friend list would put these groups back over newer ones.
    this.tobeUpdatedFriendGroupList = [];
  }

  /** What the client does not have yet comes with its events. */
  private async loadLists(): Promise<void> {
    const { client } = this;
    if (!client.isReady()) return;

    const step = `${this.serv}.init`;
    // One try covers all three requests: a failure skips those after it, and what was stored
    // before stays.
    try {
      const { data: friends } = await client.getFriendList();
      console.log(`${step}, getFriendList count:${friends.length}`);
      // An empty answer leaves the stored list alone, with any friends that an event has brought
      // meanwhile.
      if (friends.length > 0) this.onFriendListUpdated(friends);

      const { data: groups } = await client.getFriendGroupList();
      console.log(`${step}, getFriendGroupList count:${groups.length}`);
      // Asked for after the friends, so that those just stored can fill the groups.
      this.onFriendGroupListUpdated(groups);

      const { data: applications } = await client.getFriendApplicationList();
      this.onFriendApplicationListUpdated(applications);
    } catch (error) {
      console.warn(`${step} could not load everything about friends.`, error);
    }
  }

  private getFriendsByID(): FriendMap {
    const list = this.store.getData("friend", "friendList");
    // Compares the array itself, not its content, so a friend changed inside the stored array
    // would go unnoticed here.
    if (list !== this.friendsByID.list) {
      this.friendsByID = { list, map: new Map(list.map((friend) => [friend.userID, friend])) };
    }
    return this.friendsByID.map;
  }
}
