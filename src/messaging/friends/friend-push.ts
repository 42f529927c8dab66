/*
 * Translates one friend change from the service's field names into the names used by the rest of
 * the client. It neither keeps nor changes any state. Lists that are missing come out empty, so a
 * reader can go through them without checks.
 */
import type { TagValue } from "../users/profile-tags.ts";
import { FriendApplicationType, type FriendChange } from "../protocol/index.ts";
import type { FriendApplication } from "./applications.ts";

/** What a push says about the user's relations. */
export interface FriendNews {
  readonly addedBlacklist: readonly string[];
  readonly removedBlacklist: readonly string[];
  readonly addedFriendList: readonly string[];
  readonly removedFriendList: readonly string[];
  readonly friendUpdateInfo: readonly {
    readonly userID: string;
    readonly tagValueList: readonly TagValue[];
  }[];
  readonly addedApplicationList: readonly FriendApplication[];
  readonly removedApplicationList: readonly string[];
  /**
   * Stands for a ReportTime other than zero in the push; the time itself is not passed on.
   */
  readonly areApplicationsRead: boolean;
}

export function readFriendPush(change: FriendChange, ownUserID: string): FriendNews {
  // The sender is named once per push, so its applications all get the same type. For ann, a push
  // from ann holds requests she sent, and one from kim holds requests sent to her.
  const type =
    change.From_Account === ownUserID
      ? FriendApplicationType.SNS_APPLICATION_SENT_BY_ME
      : FriendApplicationType.SNS_APPLICATION_SENT_TO_ME;
  return {
    addedBlacklist: change.BlackListAdd_Account ?? [],
    removedBlacklist: change.BlackListDel_Account ?? [],
    addedFriendList: change.FriendAdd_Account ?? [],
    removedFriendList: change.FriendDel_Account ?? [],
    friendUpdateInfo: (change.FriendUpInfo ?? []).map(({ Friend_Account, SNS }) => ({
      userID: Friend_Account,
      tagValueList: (SNS ?? []).map(({ BytesTag, BytesValue }) => ({
        tag: BytesTag,
        value: BytesValue,
      })),
    })),
    addedApplicationList: (change.PendencyAdd ?? []).map((item) => ({
      userID: item.PendencyAdd_Account || "",
      nick: item.ProfileImNick || "",
      avatar: "",
      time: item.AddTime || 0,
      source: item.AddSource || "",
      wording: item.AddWording || "",
      type,
    })),
    removedApplicationList: change.FrienPencydDel_Account ?? [],
    areApplicationsRead: Boolean(change.ReportTime),
  };
}
