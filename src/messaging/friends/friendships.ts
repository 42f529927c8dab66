/*
 * Sends the logged-in user's requests to add, update, delete and check friends, and turns the
 * answers into `ChatResponse` objects. Adding and updating name one user and hand the result to
 * `checkResult`, while deleting and checking name a list and divide it with `splitResults`.
 * Updating and deleting first ask the shared `friendList` who is a friend; adding and checking go
 * straight to the service. What fails inside a `try` is thrown again through `toChatError` under
 * the name of the operation.
 */
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import {
  type ErrorCode,
  FriendAddType,
  FriendCheckType,
  FriendDeleteType,
  FriendTag,
} from "../protocol/index.ts";
import type { ChatResponse, ProfileCustomField, UserFailure } from "../records.ts";
import { checkResult, splitResults } from "./account-results.ts";
import type { FriendProfile } from "./friend-profile.ts";
import {
  describeStranger,
  type FriendListHandler,
  MOST_USERS_PER_CALL,
  type UserList,
} from "./friend-list.ts";

/** The other side has to agree first. */
const REQUEST_WAITS = 30539 satisfies typeof ErrorCode.FRIEND_REQUEST_WAITS;

interface AddFriendOptions {
  readonly to: string;
  readonly source: string;
  readonly wording?: string;
  readonly type?: FriendAddType;
  readonly remark?: string;
  readonly groupName?: string;
}

interface UpdateFriendOptions {
  readonly userID: string;
  readonly remark?: string;
  readonly friendCustomField?: readonly ProfileCustomField[];
}

/** Makes, ends and checks friendships, and keeps what the user writes about friends. */
export class Friendships {
  constructor(
    private readonly core: PluginCore,
    private readonly friendList: FriendListHandler,
  ) {}

  /** The new friend comes with a push. */
  async addFriend(
    options: AddFriendOptions,
  ): Promise<ChatResponse<{ userID: string; code?: number; message?: string }>> {
    const { common } = this.core;
    const { to: userID, type = FriendAddType.SNS_ADD_TYPE_BOTH } = options;
    try {
      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.friend_add",
        data: {
          From_Account: common.getCurrentUserID(),
          AddFriendItem: [
            {
              To_Account: userID,
              AddSource: options.source,
              AddWording: options.wording,
              GroupName: options.groupName,
              Remark: options.remark,
            },
          ],
          AddType: type,
        },
      });
      // A request that waits counts as a success: the outer `code` is 0, and the inner `code`
      // 30539 tells the caller that the other side still has to agree. This test stands before
      // `checkResult` so that the waiting code never gets there. A missing or empty `ResultItem`
      // fails the test and goes on to `checkResult`.
      if (ResultItem?.[0]?.ResultCode === REQUEST_WAITS) {
        const message = "wait for the other party to agree";
        return { code: 0, data: { userID, code: REQUEST_WAITS, message } };
      }
      checkResult(ResultItem);
      return { code: 0, data: { userID } };
    } catch (error) {
      // The error carries all the options as text, wording and remark included.
      const moreMessage = `options: ${safeStringify(options)}`;
      throw toChatError("addFriend", error, { moreMessage });
    }
  }

  /**
   * Sends the remark and the custom fields in one request, then describes the friend with the same
   * values. Someone who isn't a friend is refused before anything is sent.
   */
  async updateFriend({
    userID,
    remark,
    friendCustomField = [],
  }: UpdateFriendOptions): Promise<ChatResponse<FriendProfile | undefined>> {
    const { common } = this.core;
    try {
      // The local list decides this, without a request. The throw is inside the `try`, so it gets
      // the operation's name just as a failed request does.
      if (!this.friendList.isMyFriend(userID)) {
        throw new ChatError({ code: ERROR_CODE.NOT_MY_FRIEND });
      }

      const SnsItem = friendCustomField.map(({ key, value }) => ({ Tag: key, Value: value }));
      // Only `undefined` leaves the remark out; an empty text is still sent. With a remark and two
      // custom fields, `SnsItem` has three entries, the remark first.
      if (remark !== undefined) SnsItem.unshift({ Tag: FriendTag.REMARK, Value: remark });
      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.friend_update",
        data: {
          From_Account: common.getCurrentUserID(),
          UpdateItem: [{ To_Account: userID, SnsItem }],
        },
      });
      checkResult(ResultItem);
    } catch (error) {
      throw toChatError("updateFriend", error);
    }

    // Comes after the `try`, so it is reached only when the request and `checkResult` went
    // through.
    const friend = this.friendList.describeFriend(userID, remark, friendCustomField);
    return { code: 0, data: friend };
  }

  /** The friends leave the list with a push. */
  async deleteFriend({
    userIDList,
    type = FriendDeleteType.SNS_DELETE_TYPE_BOTH,
  }: UserList & { readonly type?: FriendDeleteType }): Promise<
    ChatResponse<{ successUserIDList: { userID: string }[]; failureUserIDList: UserFailure[] }>
  > {
    // A list that is too long is cut, not refused: the call logs it and goes on with the first
    // `MOST_USERS_PER_CALL` users. The others appear in neither list of the answer.
    if (userIDList.length > MOST_USERS_PER_CALL) {
      const text = `friend deleteFriend the length of userIDList cannot exceed:${MOST_USERS_PER_CALL}`;
      this.core.ssoLog.info("deleteFriend", text);
    }
    const { friendUserIdList, unFriendUserIdList } = this.friendList.partitionByIsFriend(
      userIDList.slice(0, MOST_USERS_PER_CALL),
    );
    const strangers = unFriendUserIdList.map(describeStranger);
    // Without a single friend there is nothing to send. The call still succeeds with `code` 0, and
    // everybody is found in `failureUserIDList`.
    if (friendUserIdList.length === 0) {
      return { code: 0, data: { successUserIDList: [], failureUserIDList: strangers } };
    }

    const { common } = this.core;
    try {
      const answer = await common.buildAndSendPacket({
        servcmd: "sns.friend_delete",
        data: {
          From_Account: common.getCurrentUserID(),
          To_Account: friendUserIdList,
          DeleteType: type,
        },
      });
      const { succeeded, failureUserIDList } = splitResults(answer.ResultItem);
      // Failures come from two places: friends whom the service refused, then strangers who were
      // never sent. Of five users with two strangers and one refusal, two are successes and three
      // are failures.
      const data = {
        successUserIDList: succeeded.map(({ To_Account }) => ({ userID: To_Account })),
        failureUserIDList: [...failureUserIDList, ...strangers],
      };
      return { code: 0, data };
    } catch (error) {
      throw toChatError("deleteFriend", error);
    }
  }

  /** Whether people have each other as friends. */
  async checkFriend({ userIDList, type }: UserList & { readonly type?: string }): Promise<
    ChatResponse<{
      successUserIDList: { userID: string; code: 0; relation: string }[];
      failureUserIDList: UserFailure[];
    }>
  > {
    const { common } = this.core;
    const { SNS_CHECK_TYPE_SINGLE, SNS_CHECK_TYPE_BOTH } = FriendCheckType;
    try {
      // The whole list goes to the service, neither cut nor compared with the local friends.
      // `type` is any text here: only `SNS_CHECK_TYPE_SINGLE` asks for the single check, and
      // everything else, `undefined` too, means both sides.
      const answer = await common.buildAndSendPacket({
        servcmd: "sns.friend_check",
        data: {
          From_Account: common.getCurrentUserID(),
          To_Account: [...userIDList],
          CheckType: type === SNS_CHECK_TYPE_SINGLE ? SNS_CHECK_TYPE_SINGLE : SNS_CHECK_TYPE_BOTH,
        },
      });
      const { succeeded, failureUserIDList } = splitResults(answer.InfoItem);
      // `code` 0 only marks an entry that `splitResults` counts as succeeded. What the check has
      // found is in `relation`, passed on as the service words it.
      const successUserIDList = succeeded.map(({ To_Account, Relation }) => ({
        userID: To_Account,
        code: 0 as const,
        relation: Relation,
      }));
      return { code: 0, data: { successUserIDList, failureUserIDList } };
    } catch (error) {
      throw toChatError("checkFriend", error);
    }
  }
}
