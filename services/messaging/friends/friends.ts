/*
 * Answers what is on a user's friend list and how he stands to others, and lets him edit or delete
 * entries. The entries themselves live in `FriendLists`; name and picture come from `Profiles` and
 * the sorting from `FriendGroups`, and `tagsOf` joins the three into the tagged values that
 * clients read. An edit is pushed to the user's own other clients, while a removal is told to the
 * owner of each list that lost an entry.
 */
import {
  ErrorCode,
  FriendDeleteType,
  FriendRelation,
  FriendTag,
  ProfileTag,
  type CommandRequest,
  type TaggedValue,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isShortValue,
} from "../../requests/request-checks.ts";
import { accountResult } from "./account-result.ts";
import type { FriendGroups } from "./friend-groups.ts";
import type { Friend, FriendLists } from "./friend-lists.ts";
import type { Profiles } from "../users/profiles.ts";

/** Those of people on the user's own list. */
const FRIEND_RELATIONS: readonly FriendRelation[] = [
  FriendRelation.SNS_TYPE_A_WITH_B,
  FriendRelation.SNS_TYPE_BOTH_WAY,
];

/** Answers the friend list and changes it. New friends come through friend-requests.ts. */
export class Friends implements Topic {
  readonly commands = [
    // All in one page: the client goes on from `NextStartIndex`, also at its next log-in.
    command("sns.friend_get", {}, (_request, { userId }) => {
      const friends = this.friendLists.all(userId);
      return {
        UserDataItem: friends.map((friend) => ({
          To_Account: friend.friendId,
          ValueItem: this.tagsOf(userId, friend),
        })),
        CompleteFlag: 1,
        NextStartIndex: 0,
        StandardSequence: 0,
        CustomSequence: 0,
        FriendNum: friends.length,
      };
    }),

    command(
      "sns.friend_get_specified",
      { To_Account: isListOf(isId) },
      ({ To_Account: friendIds }, { userId }) => {
        // Relations are matched to ids by index, so `relationsOf` has to answer one for each id,
        // in the order asked.
        const relations = this.friendLists.relationsOf(userId, friendIds);
        return {
          InfoItem: friendIds.map((friendId, index) => {
            const isFriend = FRIEND_RELATIONS.includes(relations[index]);
            // Only somebody on the caller's own list has an entry to show. A person who merely has
            // the caller on his list gets "not found" and no tags, but the relation is still
            // reported.
            const friend = isFriend ? this.friendLists.find(userId, friendId) : undefined;
            return {
              ...accountResult(friendId, friend ? ErrorCode.OK : ErrorCode.FRIEND_NOT_FOUND),
              Relation: relations[index],
              SnsProfileItem: friend ? this.tagsOf(userId, friend) : [],
            };
          }),
        };
      },
    ),

    command(
      "sns.friend_check",
      { To_Account: isListOf(isId) },
      ({ To_Account: otherIds }, { userId }) => {
        // A stranger is no error here: whatever the relation is, `accountResult` gets no error
        // code.
        const relations = this.friendLists.relationsOf(userId, otherIds);
        return {
          InfoItem: otherIds.map((otherId, index) => ({
            ...accountResult(otherId),
            Relation: relations[index],
          })),
        };
      },
    ),

    command(
      "sns.friend_update",
      {
        UpdateItem: isListOf(
          isRecordOf({
            To_Account: isId,
            SnsItem: isListOf(isRecordOf({ Tag: isId, Value: isShortValue })),
          }),
        ),
      },
      ({ UpdateItem: changes }, call) => ({
        ResultItem: changes.map(({ To_Account, SnsItem }) =>
          this.update(To_Account, SnsItem, call),
        ),
      }),
    ),

    command(
      "sns.friend_delete",
      {
        To_Account: isListOf(isId),
        DeleteType: isOptional(isOneOf(...Object.values(FriendDeleteType))),
      },
      (request, call) => this.remove(request, call),
    ),
  ];

  constructor(
    private readonly profiles: Profiles,
    private readonly friendLists: FriendLists,
    private readonly friendGroups: FriendGroups,
  ) {}

  /** With name and picture: clients show a pushed friend from these alone. */
  private tagsOf(userId: string, friend: Friend): TaggedValue[] {
    const { nick, avatar } = this.profiles.senderOf(friend.friendId);
    // Has to be the JSON text of an object. Its keys go out as tags just as they are, next to the
    // fixed ones.
    const customFields = JSON.parse(friend.customFields) as Record<string, unknown>;
    return [
      { Tag: ProfileTag.NICK, Value: nick },
      { Tag: ProfileTag.AVATAR, Value: avatar },
      { Tag: FriendTag.REMARK, Value: friend.remark },
      { Tag: FriendTag.GROUP, Value: this.friendGroups.namesOf(userId, friend.friendId) },
      { Tag: FriendTag.ADD_SOURCE, Value: friend.source },
      { Tag: FriendTag.ADD_WORDING, Value: friend.wording },
      { Tag: FriendTag.ADD_TIME, Value: friend.addedAt },
      ...Object.entries(customFields).map(([Tag, Value]) => ({ Tag, Value })),
    ];
  }

  private update(friendId: string, tags: readonly TaggedValue[], call: Call) {
    // Tags belong to an entry on the caller's own list, so without one there is nothing to set.
    if (!this.friendLists.has(call.userId, friendId)) {
      return accountResult(friendId, ErrorCode.FRIEND_NOT_FOUND);
    }

    // The filter does the saving: `setTag` runs for each tag and answers whether it was taken. If
    // one of three is refused, the other two stay saved and are pushed, yet the answer is
    // BAD_REQUEST.
    const changed = tags.filter(({ Tag, Value }) =>
      this.friendLists.setTag(call.userId, friendId, Tag, Value),
    );
    if (changed.length > 0) {
      const values = changed.map(({ Tag, Value }) => ({ BytesTag: Tag, BytesValue: Value }));
      // Remark and notes are the caller's private view, so the friend isn't told.
      call.pushToOwnOthers({
        FriendListMod: [
          { From_Account: call.userId, FriendUpInfo: [{ Friend_Account: friendId, SNS: values }] },
        ],
      });
    }
    // An empty list of tags counts as a success, since 0 of 0 were taken.
    return accountResult(
      friendId,
      changed.length === tags.length ? ErrorCode.OK : ErrorCode.BAD_REQUEST,
    );
  }

  private remove(
    {
      To_Account: friendIds,
      DeleteType = FriendDeleteType.SNS_DELETE_TYPE_BOTH,
    }: Pick<CommandRequest<"sns.friend_delete">, "To_Account" | "DeleteType">,
    call: Call,
  ) {
    const { userId } = call;
    // Both lists are cleared unless the request asks for less.
    const isForBoth = DeleteType === FriendDeleteType.SNS_DELETE_TYPE_BOTH;
    return {
      ResultItem: friendIds.map((friendId) => {
        const wasFriend = this.friendLists.end(userId, friendId);
        if (wasFriend) this.handleRemoved(userId, friendId, call);
        // The check of `isForBoth` comes first, so a one-sided deletion never touches the other's
        // list.
        const wasFriendOfOther = isForBoth && this.friendLists.remove(friendId, userId);
        if (wasFriendOfOther) this.handleRemoved(friendId, userId, call);
        // One entry removed is enough. If only ben has anna on his list, her deletion for both
        // still answers OK.
        const hasChanged = wasFriend || wasFriendOfOther;
        return accountResult(friendId, hasChanged ? ErrorCode.OK : ErrorCode.FRIEND_NOT_FOUND);
      }),
    };
  }

  /**
   * Follows up on an entry that has just left the list of `ownerId`: takes the friend out of that
   * owner's groups and tells him. `From_Account` stays the caller, also when the list was the
   * other person's.
   */
  private handleRemoved(ownerId: string, friendId: string, call: Call): void {
    this.friendGroups.forget(ownerId, friendId);
    call.push(ownerId, {
      FriendListMod: [{ From_Account: call.userId, FriendDel_Account: [friendId] }],
    });
  }
}
