/*
 * Keeps the friends' records in the user store in step with the service. They arrive in three
 * ways: page by page in a synchronisation, by ID through getFriendProfile, and by push. Full
 * answers go through takeFriend, which builds a new record and passes the remark on to the
 * conversation, while smaller changes are written into the existing record. User profiles are
 * fetched afterwards in the background, so the list is announced first without them and again as
 * they come in.
 */
import { chunk, partition } from "es-toolkit";

import { TYPES } from "../core/constants/public-types.ts";
import type { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import { mergeCustomFields, type TagValue } from "../users/profile-tags.ts";
import type { TaggedValue } from "../protocol/index.ts";
import type { ChatResponse, ProfileCustomField, UserFailure } from "../records.ts";
import { splitResults } from "./account-results.ts";
import { createFriendProfile, type FriendProfile, updateFriendProfile } from "./friend-profile.ts";

/**
 * getFriendProfile cuts longer lists to this length.
 */
export const MOST_USERS_PER_CALL = 1000;
/**
 * 250 friends, for example, are fetched in requests of 100, 100 and 50.
 */
const PROFILES_PER_REQUEST = 100;

export interface UserList {
  readonly userIDList: readonly string[];
}

/** The user's friends. Their records live in the user store, where the rest of the client finds them. */
export class FriendListHandler {
  /** Where the next synchronisation goes on. */
  private position = { StartIndex: 0, StandardSequence: 0, CustomSequence: 0 };

  constructor(private readonly core: PluginCore) {
    const { helper } = core;
    const methodName = "getFriendListFromCache";
    helper.registerApi({ apiName: "getFriendList", context: this, methodName });
    helper.registerApi({ apiName: "getFriendProfile", context: this });
    helper.registerLateApi({
      apiNames: ["addFriend", "updateFriend", "deleteFriend", "checkFriend"],
      load: async () => new (await import("./friendships.ts")).Friendships(core, this),
    });
    // The method is handed over unbound, with this beside it as its context.
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.FRIEND_RECOVER,
      this.syncFriendListFromServer,
      this,
    );
  }

  async getFriendListFromCache(): Promise<ChatResponse<FriendProfile[]>> {
    // The array is new, but the records in it are the stored ones, so they go on changing under
    // the caller's eyes.
    return { code: 0, data: [...this.friends.values()] };
  }

  /** Adds and replaces friends. Who is none any more is told by a push. */
  async syncFriendListFromServer(): Promise<void> {
    const { common } = this.core;
    try {
      // Asks page by page. If a request fails, position still points behind the last page that was
      // taken in, and the next synchronisation goes on from there.
      for (let hasMore = true; hasMore;) {
        const answer = await common.buildAndSendPacket({
          servcmd: "sns.friend_get",
          data: { From_Account: common.getCurrentUserID(), ...this.position },
        });
        for (const { To_Account: userID, ValueItem } of answer.UserDataItem ?? []) {
          // An entry without an ID, or with the placeholder for an unknown user, makes no friend.
          if (userID && userID !== TYPES.USER_NOT_FOUND) {
            this.takeFriend(userID, ValueItem);
          }
        }
        const startIndex = answer.NextStartIndex ?? 0;
        // A service that stands still would be asked for ever.
        hasMore = answer.CompleteFlag === 0 && startIndex !== this.position.StartIndex;
        this.position = {
          StartIndex: startIndex,
          StandardSequence: answer.StandardSequence ?? 0,
          CustomSequence: answer.CustomSequence ?? 0,
        };
      }
    } catch (error) {
      throw toChatError("syncFriendListFromServer", error);
    }
    this.emitFriendList();
    // Not awaited, so the synchronisation is done before the profiles are there. fetchProfiles
    // catches its own errors, and no rejection is left unhandled.
    void this.fetchProfiles([...this.friends.keys()]);
  }

  async getFriendProfile({
    userIDList,
  }: UserList): Promise<
    ChatResponse<{ friendList: FriendProfile[]; failureUserIDList: UserFailure[] }>
  > {
    const { friendUserIdList, unFriendUserIdList } = this.partitionByIsFriend(
      this.findUserIDs(userIDList.slice(0, MOST_USERS_PER_CALL)),
    );
    const strangers = unFriendUserIdList.map(describeStranger);
    // With strangers alone there is nothing to ask, and the answer is given without a request.
    if (friendUserIdList.length === 0) {
      return { code: 0, data: { friendList: [], failureUserIDList: strangers } };
    }

    const { common } = this.core;
    try {
      const answer = await common.buildAndSendPacket({
        servcmd: "sns.friend_get_specified",
        data: { From_Account: common.getCurrentUserID(), To_Account: friendUserIdList },
      });
      const { succeeded, failureUserIDList } = splitResults(answer.InfoItem);
      const friendList = succeeded.map(({ To_Account, SnsProfileItem }) =>
        this.takeFriend(To_Account, SnsProfileItem),
      );
      // Those whom the service refused come first, then those who were never asked about.
      const data = { friendList, failureUserIDList: [...failureUserIDList, ...strangers] };
      return { code: 0, data };
    } catch (error) {
      throw toChatError("getFriendProfile", error);
    }
  }

  /** What the user has written about a friend. Answers the friend's record, if there still is one. */
  describeFriend(
    userID: string,
    remark: string | undefined,
    customFields: readonly ProfileCustomField[],
  ): FriendProfile | undefined {
    const friend = this.friends.get(userID);
    if (friend) {
      friend.friendCustomField = mergeCustomFields(friend.friendCustomField, customFields);
      // An empty remark is a value and clears the old one. With undefined the remark stays as it
      // is.
      if (remark !== undefined) {
        friend.remark = remark;
        this.renameConversation(userID, remark);
      }
    }
    this.emitFriendList();
    return friend;
  }

  /** What a push says about who has become a friend and who is none any more. */
  async updateFriendList({
    addedFriendList,
    removedFriendList,
  }: {
    readonly addedFriendList: readonly string[];
    readonly removedFriendList: readonly string[];
  }): Promise<void> {
    for (const userID of removedFriendList) {
      this.friends.delete(userID);
      // From now on nobody tells when it changes.
      this.core.appStore.userStore.getUserProfileMap().delete(userID);
      // The remark belonged to the friendship, so the conversation loses it too.
      this.renameConversation(userID, "");
    }
    if (removedFriendList.length > 0) this.emitFriendList();
    if (addedFriendList.length === 0) return;

    // The new friends need a record before the request below, because getFriendProfile would
    // otherwise sort them out as strangers. If that request fails, they stay in the list with
    // these bare records.
    for (const userID of addedFriendList) this.friends.set(userID, createFriendProfile(userID));
    try {
      await this.getFriendProfile({ userIDList: addedFriendList });
    } catch (error) {
      this.core.ssoLog.warn("updateFriendList", `friend ${(error as ChatError).message}`);
    }
    this.emitFriendList();
    void this.fetchProfiles(addedFriendList);
  }

  /** What a push says about one friend. */
  updateFriendInfo([change]: readonly {
    readonly userID: string;
    readonly tagValueList: readonly TagValue[];
  }[]): void {
    const friend = this.friends.get(change.userID);
    // Somebody who is no friend, or a change without tags, causes no event.
    if (!friend || change.tagValueList.length === 0) return;

    updateFriendProfile(friend, change.tagValueList);
    this.renameConversation(friend.userID, friend.remark);
    this.emitFriendList();
  }

  isMyFriend(userID: string): boolean {
    return this.friends.has(userID);
  }

  /**
   * Both lists keep the order of the input, and a repeated ID stays repeated.
   */
  partitionByIsFriend(userIDs: readonly string[]): {
    friendUserIdList: string[];
    unFriendUserIdList: string[];
  } {
    const [friendUserIdList, unFriendUserIdList] = partition(userIDs, (userID) =>
      this.isMyFriend(userID),
    );
    return { friendUserIdList, unFriendUserIdList };
  }

  reset(): void {
    this.friends.clear();
    this.position = { StartIndex: 0, StandardSequence: 0, CustomSequence: 0 };
  }

  /** People type the IDs of their friends, and needn't know the capitals. */
  private findUserIDs(typedIDs: readonly string[]): readonly string[] {
    // When all IDs match exactly, the map of lower-case IDs needn't be built.
    if (typedIDs.every((userID) => this.isMyFriend(userID))) return typedIDs;

    const friendIDs = new Map(
      Array.from(this.friends.keys(), (userID) => [userID.toLowerCase(), userID]),
    );
    // An exact match wins, so IDs that differ only in capitals can still be told apart. "BOB"
    // becomes "bob" if only the latter is a friend; an ID without any match stays as typed and is
    // reported as a stranger.
    return typedIDs.map((typedID) =>
      this.isMyFriend(typedID) ? typedID : (friendIDs.get(typedID.toLowerCase()) ?? typedID),
    );
  }

  private get friends(): Map<string, FriendProfile> {
    return this.core.appStore.userStore.getFriendMap();
  }

  /** A profile that is already known says more than the few fields that come with a friend. */
  private takeFriend(userID: string, items: readonly TaggedValue[] = []): FriendProfile {
    const tags = items.map(({ Tag, Value }) => ({ tag: Tag, value: Value }));
    const knownProfile = this.core.appStore.userStore.getUserProfile(userID);
    // Without a known profile, undefined makes createFriendProfile build one from the tags. The
    // record is new either way, so fields that the tags don't mention go back to their empty
    // values.
    const friend = createFriendProfile(userID, tags, knownProfile);
    this.friends.set(userID, friend);
    this.renameConversation(userID, friend.remark);
    return friend;
  }

  /** From then on the service's pushes keep them up to date. */
  private async fetchProfiles(userIDs: readonly string[]): Promise<void> {
    const { user, ssoLog } = this.core;
    try {
      for (const userIDList of chunk(userIDs, PROFILES_PER_REQUEST)) {
        const { data } = await user.userProfile.getUserProfile({ userIDList });
        for (const profile of data) {
          const friend = this.friends.get(profile.userID);
          // Looked up again after the wait, because the friendship may have ended in the meantime.
          // The profile object is shared with the record, not copied.
          if (friend) friend.profile = profile;
        }
        // Announced once per request, so a long list fills up step by step.
        this.emitFriendList();
      }
    } catch (error) {
      ssoLog.debug("fetchProfiles", `friend ${(error as ChatError).message}`);
    }
  }

  private renameConversation(userID: string, remark: string): void {
    const { conversationStore } = this.core.appStore;
    const conversationID = `${TYPES.CONV_C2C}${userID}`;
    // Saves an update when the remark is the same already. For kim the conversation is "C2Ckim".
    if (conversationStore.getConversation(conversationID)?.remark !== remark) {
      conversationStore.updateConversation(conversationID, { remark });
    }
  }

  private emitFriendList(): void {
    const name = EVENT.FRIEND_LIST_UPDATED;
    const data = [...this.friends.values()];
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }
}

/**
 * Reports an ID that was sorted out locally in the same form as a failure from the service, so the
 * two can stand in one list.
 */
export function describeStranger(userID: string): UserFailure {
  return { userID, code: 2700, message: "The specified userID is not my friend" };
}
