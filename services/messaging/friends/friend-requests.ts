/*
 * Lets one user ask another to be friends and keeps the requests that still wait for an answer.
 * Each waiting request is stored as two rows, one owned by each side, with `is_incoming` telling
 * the direction. Adding somebody is refused, takes effect at once through `befriend`, or waits
 * through `apply`, depending on blocks and on what the other allows. An answer starts from the
 * responder's incoming row, changes the friend lists if he agrees, and then clears the rows of
 * both sides. Whoever owns a row or list that changes here is told by a push.
 */
import {
  AllowType,
  ErrorCode,
  FriendAddType,
  FriendApplicationType,
  FriendResponse,
  type AddFriendsRequest,
  type AnswerFriendApplicationsRequest,
  type Flag,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Positions } from "../positions.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isShortText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import { accountResult } from "./account-result.ts";
import type { Blacklist } from "./blacklist.ts";
import type { FriendGroups } from "./friend-groups.ts";
import type { FriendLists } from "./friend-lists.ts";
import type { Profiles } from "../users/profiles.ts";
import type { TalkPermissions } from "./talk-permissions.ts";

/** A request as one of its two sides keeps it; each may delete it alone. */
interface FriendRequest {
  /**
   * The person at the far end as the row's owner sees it: the applicant if the request is
   * incoming, the one asked if it is outgoing.
   */
  readonly otherId: string;
  readonly isIncoming: Flag;
  /**
   * Taken from `positions.now()`, the same clock that caps the read time, so that the two can be
   * compared.
   */
  readonly createdAt: number;
  readonly source: string;
  readonly wording: string;
  /** What the applicant wants to call the other, and the friend group to put them in. */
  readonly remark: string;
  readonly friendGroup: string;
}

type WantedFriend = AddFriendsRequest["AddFriendItem"][number];

/** Makes friends: at once, or when the other side agrees. */
export class FriendRequests implements Topic {
  /**
   * These handlers are created before the constructor body prepares the statements. That works
   * because they reach for `this.insert` and the others only when a command runs.
   */
  readonly commands = [
    command(
      "sns.friend_add",
      {
        AddFriendItem: isListOf(
          isRecordOf({
            To_Account: isId,
            AddSource: isOptional(isShortText),
            AddWording: isOptional(isShortText),
            GroupName: isOptional(isShortText),
            Remark: isOptional(isShortText),
          }),
        ),
        AddType: isOptional(isOneOf(...Object.values(FriendAddType))),
      },
      ({ AddFriendItem: wanted, AddType = FriendAddType.SNS_ADD_TYPE_BOTH }, call) => ({
        ResultItem: withoutRepeats(wanted).map((friend) => {
          // Without an `AddType` the friendship is meant for both sides.
          const isForBoth = AddType === FriendAddType.SNS_ADD_TYPE_BOTH;
          return accountResult(friend.To_Account, this.add(friend, isForBoth, call));
        }),
      }),
    ),

    command("sns.pendency_get", {}, (_request, { userId }) => ({
      PendencyItem: this.readAll.all(userId).map((request) => {
        // Name and picture are looked up when the list is asked for; the row holds only the id.
        const { nick, avatar } = this.services.profiles.senderOf(request.otherId);
        return {
          To_Account: request.otherId,
          AddTime: request.createdAt,
          AddSource: request.source,
          AddWording: request.wording,
          Nick: nick,
          Image: avatar,
          PendencyType: request.isIncoming
            ? FriendApplicationType.SNS_APPLICATION_SENT_TO_ME
            : FriendApplicationType.SNS_APPLICATION_SENT_BY_ME,
        };
      }),
      UnreadPendencyCount: this.countUnread.get(userId)!.count,
      StartTime: 0,
      CurrentSequence: 0,
    })),

    command(
      "sns.friend_response",
      {
        ResponseFriendItem: isListOf(
          isRecordOf({
            To_Account: isId,
            ResponseAction: isOneOf(...Object.values(FriendResponse)),
            Remark: isOptional(isShortText),
          }),
        ),
      },
      ({ ResponseFriendItem: responses }, call) => ({
        ResultItem: responses.map((response) =>
          accountResult(response.To_Account, this.respond(response, call)),
        ),
      }),
    ),

    command(
      "sns.pendency_delete",
      {
        To_Account: isListOf(isId),
        PendencyType: isOneOf(...Object.values(FriendApplicationType)),
      },
      ({ To_Account: otherIds, PendencyType: type }, call) => ({
        ResultItem: otherIds.map((otherId) => {
          // Holds the `is_incoming` values to delete: "sent by me" gives [0], "sent to me" gives
          // [1], and a type that is neither gives [1, 0].
          const directions: Flag[] = [];
          if (type !== FriendApplicationType.SNS_APPLICATION_SENT_BY_ME) directions.push(1);
          if (type !== FriendApplicationType.SNS_APPLICATION_SENT_TO_ME) directions.push(0);
          // The filter does the deleting: `removeOneSide` removes the row and answers whether
          // there was one. Only the caller's own rows go, so the other side keeps its copy and can
          // still answer an incoming one.
          const removed = directions.filter((direction) =>
            this.removeOneSide(call.userId, otherId, direction, call),
          );
          // One row found is enough, even if both directions were asked for.
          const code = removed.length > 0 ? ErrorCode.OK : ErrorCode.FRIEND_REQUEST_NOT_FOUND;
          return accountResult(otherId, code);
        }),
      }),
    ),

    command(
      "sns.pendency_report",
      { LatestPendencyTimeStamp: isWholeNumber },
      ({ LatestPendencyTimeStamp }, call) => {
        // A time to come would make later requests count as read.
        const time = Math.min(LatestPendencyTimeStamp, this.services.positions.now());
        // `countUnread` takes only requests later than this time, so one made at exactly this time
        // counts as read.
        this.updateReadTime.run(time, call.userId);
        call.pushToOwnOthers({ FriendListMod: [{ From_Account: call.userId, ReportTime: time }] });
        return {};
      },
    ),
  ];

  private readonly insert: Statement;
  /**
   * Deletes and reads in one step: `get` yields the time of the deleted row, or nothing if there
   * was none. Both `apply` and `removeOneSide` tell by this whether a row existed.
   */
  private readonly delete: Statement<{ createdAt: number }>;
  private readonly deleteAll: Statement;
  /**
   * Finds incoming requests only, since nobody can answer a request of his own.
   */
  private readonly readOne: Statement<FriendRequest>;
  /**
   * Searches from the far end, for rows that other people keep about a user.
   */
  private readonly readOthers: Statement<{ userId: string; isIncoming: Flag }>;
  private readonly readAll: Statement<FriendRequest>;
  private readonly countUnread: Statement<{ count: number }>;
  private readonly updateReadTime: Statement;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly friendLists: FriendLists;
      readonly friendGroups: FriendGroups;
      readonly blacklist: Blacklist;
      readonly permissions: TalkPermissions;
    },
  ) {
    const { database } = services;
    this.insert = database.prepare(
      `INSERT INTO friend_requests
         (user_id, other_id, is_incoming, created_at, source, wording, remark, friend_group)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    );
    this.delete = database.prepare(
      `DELETE FROM friend_requests WHERE user_id = ? AND other_id = ? AND is_incoming = ?
       RETURNING created_at AS createdAt`,
    );
    this.deleteAll = database.prepare("DELETE FROM friend_requests WHERE user_id = ?");
    this.readOthers = database.prepare(
      "SELECT user_id AS userId, is_incoming AS isIncoming FROM friend_requests WHERE other_id = ?",
    );
    // Ends within the WHERE clause on purpose: `readOne` goes on with another condition, `readAll`
    // with the order.
    const select = `SELECT other_id AS otherId, is_incoming AS isIncoming, created_at AS createdAt, source, wording,
      remark, friend_group AS friendGroup FROM friend_requests WHERE user_id = ?`;
    this.readOne = database.prepare(`${select} AND other_id = ? AND is_incoming = 1`);
    this.readAll = database.prepare(`${select} ORDER BY created_at DESC`);
    this.countUnread = database.prepare(
      `SELECT count(*) AS count FROM friend_requests r JOIN users u ON u.user_id = r.user_id
       WHERE r.user_id = ? AND r.is_incoming = 1 AND r.created_at > u.friend_requests_read_at`,
    );
    this.updateReadTime = database.prepare(
      "UPDATE users SET friend_requests_read_at = ? WHERE user_id = ?",
    );
  }

  /** The caller's account ends: he asks nobody any more, and nobody him. Call it within a change. */
  withdrawAll(call: Call): void {
    // Other people's rows go one by one, because each owner has to be told. The caller's own rows
    // need no such news and go all at once afterwards.
    for (const { userId, isIncoming } of this.readOthers.all(call.userId)) {
      this.removeOneSide(userId, call.userId, isIncoming, call);
    }
    this.deleteAll.run(call.userId);
  }

  /** Answers the result code for the applicant. */
  private add(wanted: WantedFriend, isForBoth: boolean, call: Call): ErrorCode {
    const { profiles, friendLists, permissions } = this.services;
    const { userId } = call;
    const { To_Account: otherId } = wanted;
    // The order decides which code is answered. Blocks are looked at before an existing
    // friendship, so adding a friend who is blocked answers the block and not OK.
    if (otherId === userId) return ErrorCode.FRIEND_REQUEST_TO_ONESELF;
    if (!profiles.briefOf(otherId)) return ErrorCode.UNKNOWN_USER;
    const block = this.findBlock(userId, otherId);
    if (block) return block;

    const isFriend = friendLists.has(userId, otherId);
    const isFriendOfOther = friendLists.has(otherId, userId);
    // Nothing is left to do. If the caller has the other on his list but not the reverse, a
    // one-sided wish ends here, while a wish for both goes on to fill in the missing side.
    if (isFriend && (isFriendOfOther || !isForBoth)) return ErrorCode.OK;

    const allowType = profiles.allowTypeOf(otherId);
    if (allowType === AllowType.ALLOW_TYPE_DENY_ANY || !permissions.mayTalk(userId, otherId)) {
      return ErrorCode.FRIEND_REQUEST_DENIED;
    }
    if (allowType === AllowType.ALLOW_TYPE_NEED_CONFIRM) {
      // `isForBoth` isn't handed on: once a request waits, the answer decides whether one list or
      // both change.
      this.apply(wanted, call);
      return ErrorCode.FRIEND_REQUEST_WAITS;
    }

    const { AddSource: source, AddWording: wording, Remark: remark, GroupName: group } = wanted;
    // Remark and group are the caller's own words for the other, so they go to his list alone and
    // are left out of the other's entry below.
    this.befriend(userId, otherId, { source, wording, remark, group }, call);
    if (isForBoth) this.befriend(otherId, userId, { source, wording }, call);
    // Requests may still wait from a time when the other wanted to be asked. They are settled now,
    // whichever of the two made them.
    this.removeBothSides(otherId, userId, call);
    this.removeBothSides(userId, otherId, call);
    return ErrorCode.OK;
  }

  /**
   * Codes are from the view of `userId`. If both have blocked each other, his own block is the one
   * reported.
   */
  private findBlock(userId: string, otherId: string): ErrorCode | undefined {
    const { blacklist } = this.services;
    if (blacklist.hasBlocked(userId, otherId)) return ErrorCode.BLOCKED_BY_ONESELF;
    return blacklist.hasBlocked(otherId, userId) ? ErrorCode.BLOCKED_BY_OTHER : undefined;
  }

  /**
   * A repeated request takes the place of the earlier one without a word, and whoever has seen that one has seen it:
   * nobody may be called again and again.
   */
  private apply(wanted: WantedFriend, call: Call): void {
    const { positions, profiles } = this.services;
    const { userId } = call;
    const { To_Account: otherId, AddSource: source = "", AddWording: wording = "" } = wanted;
    const { Remark: remark = "", GroupName: group = "" } = wanted;
    const now = positions.now();

    // Stores the row of one side and tells its owner. Each side is judged for itself: if the
    // receiver has deleted his row and the applicant has not, a repeated request reaches the
    // receiver as new but pushes nothing to the applicant.
    const tell = (receiverId: string, namedId: string, isIncoming: Flag) => {
      const earlier = this.delete.get(receiverId, namedId, isIncoming);
      // The texts are replaced but the time stays. A request made at 100, read at 150 and repeated
      // at 160 keeps 100 and so remains read.
      const createdAt = earlier?.createdAt ?? now;
      this.insert.run(receiverId, namedId, isIncoming, createdAt, source, wording, remark, group);
      if (earlier) return;

      const application = {
        PendencyAdd_Account: namedId,
        AddSource: source,
        AddTime: now,
        AddWording: wording,
        ProfileImNick: profiles.senderOf(namedId).nick,
      };
      // `From_Account` is the applicant in both pushes; `PendencyAdd_Account` is the far end for
      // whoever receives it.
      call.push(receiverId, {
        FriendListMod: [{ From_Account: userId, PendencyAdd: [application] }],
      });
    };
    tell(otherId, userId, 1);
    tell(userId, otherId, 0);
  }

  /** Answers the result code for the one who responds. */
  private respond(
    response: AnswerFriendApplicationsRequest["ResponseFriendItem"][number],
    call: Call,
  ): ErrorCode {
    const { userId } = call;
    const { To_Account: applicantId, ResponseAction: action, Remark: remark } = response;
    // The caller must own an incoming row from this person. Without it, anybody could put himself
    // on a stranger's list by "agreeing".
    const request = this.readOne.get(userId, applicantId);
    if (!request) return ErrorCode.FRIEND_REQUEST_NOT_FOUND;

    const { source, wording, friendGroup: group } = request;
    // A refusal skips these checks, so that a request can still be cleared away after a block.
    if (action !== FriendResponse.SNS_APPLICATION_REJECT) {
      // Since the request, one may have blocked the other, or the applicant has cancelled the account.
      const block = this.findBlock(userId, applicantId);
      if (block) return block;
      if (!this.services.permissions.mayTalk(userId, applicantId)) {
        return ErrorCode.FRIEND_REQUEST_DENIED;
      }
      // Agreeing puts the caller on the applicant's list, with the remark and group that the
      // applicant chose when asking.
      this.befriend(applicantId, userId, { source, wording, remark: request.remark, group }, call);
    }
    if (action === FriendResponse.SNS_APPLICATION_AGREE_AND_ADD) {
      // The remark here comes from the response, as it is the caller's own name for the applicant.
      this.befriend(userId, applicantId, { source, wording, remark }, call);
      // Each may have asked the other.
      this.removeBothSides(applicantId, userId, call);
    }
    // Reached by every accepted or refused answer. After a plain agreement a request that the
    // caller made in return stays open, since the applicant isn't on his list yet.
    this.removeBothSides(userId, applicantId, call);
    return ErrorCode.OK;
  }

  /**
   * Puts `friendId` on the list of `userId` and not the reverse; a friendship of both takes two
   * calls. If the list reports no addition, neither group nor push follows.
   */
  private befriend(
    userId: string,
    friendId: string,
    { group, ...details }: { source?: string; wording?: string; remark?: string; group?: string },
    call: Call,
  ): void {
    const { friendLists, friendGroups } = this.services;
    if (!friendLists.add(userId, friendId, details)) return;

    if (group) friendGroups.sort(userId, friendId, group);
    call.push(userId, {
      FriendListMod: [{ From_Account: call.userId, FriendAdd_Account: [friendId] }],
    });
  }

  /**
   * The order of the ids matters: swapped, they name the request that went the other way.
   */
  private removeBothSides(receiverId: string, applicantId: string, call: Call): void {
    this.removeOneSide(receiverId, applicantId, 1, call);
    this.removeOneSide(applicantId, receiverId, 0, call);
  }

  /** Answers whether there was one. */
  private removeOneSide(userId: string, otherId: string, isIncoming: Flag, call: Call): boolean {
    if (!this.delete.get(userId, otherId, isIncoming)) return false;

    // Goes to the owner of the row, who need not be the caller; `From_Account` names the caller
    // who caused it.
    call.push(userId, {
      FriendListMod: [{ From_Account: call.userId, FrienPencydDel_Account: [otherId] }],
    });
    return true;
  }
}

/** Of several requests to one person the last one counts. */
function withoutRepeats(wanted: readonly WantedFriend[]): WantedFriend[] {
  // A Map keeps the place of the first entry and the value of the last: ben "Hi", carl, ben
  // "Hello!" becomes ben "Hello!", carl.
  return [...new Map(wanted.map((friend) => [friend.To_Account, friend])).values()];
}
