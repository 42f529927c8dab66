/*
 * Changes the remind type at the service first and in the conversation list afterwards, so a
 * failed request leaves the list alone. A call goes either to one group or to a number of users.
 * For users the service can refuse some and accept the others; the refusals come back as a map,
 * which decides who is patched and how the result is split.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isTopic } from "../core/shared/conversation-ids.ts";
import { toRemindTypeNumber } from "../core/shared/remind-types.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import { MAX_MUTED_PEERS, type RemindType, type RemindTypeNumber } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";

interface RemindTypeOptions {
  /** Wins when users are given too. */
  readonly groupID?: string;
  /**
   * Only the first `MAX_MUTED_PEERS` are used.
   */
  readonly userIDList?: readonly string[];
  readonly messageRemindType: string;
}

type RemindTypeResult =
  | { readonly groupID: string; readonly messageRemindType: string }
  | {
      /**
       * Users cut off by the limit appear in neither of the two lists, so together these can be
       * shorter than the list that was given.
       */
      readonly successUserIDList: readonly { readonly userID: string }[];
      readonly failureUserIDList: readonly { readonly userID: string; readonly code: number }[];
    };

/**
 * How the user wants to hear of a conversation's new messages: with a notice, silently, or not at all. Loaded when that
 * changes.
 */
export class SetMessageRemindType {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  async setMessageRemindType(options: RemindTypeOptions): Promise<ChatResponse<RemindTypeResult>> {
    const { groupID, userIDList, messageRemindType } = options;
    const functionName = "setMessageRemindType";
    // Checked outside the `try`, so this error reaches the caller without passing through
    // `toChatError`.
    if (!groupID && !userIDList) {
      const message = "userIDList or groupID is required";
      throw new this.core.common.ChatError({ functionName, message });
    }

    const moreMessage = `groupID:${groupID} userIDList:${userIDList} messageRemindType:${messageRemindType}`;
    try {
      const result = groupID
        ? await this.setForGroup(groupID, messageRemindType)
        : await this.setForUsers(userIDList ?? [], messageRemindType);
      return answerWithLog(result, moreMessage);
    } catch (error) {
      throw toChatError(functionName, error, { moreMessage });
    }
  }

  private async setForGroup(groupID: string, messageRemindType: string): Promise<RemindTypeResult> {
    await setGroupMessageRemindType(this.core, groupID, messageRemindType);
    // A topic's type is set at the service as well, but this list is not patched for it.
    if (!isTopic(groupID)) {
      this.list.patchMessageRemindType([`${TYPES.CONV_GROUP}${groupID}`], messageRemindType);
    }
    return { groupID, messageRemindType };
  }

  private async setForUsers(
    userIDList: readonly string[],
    messageRemindType: string,
  ): Promise<RemindTypeResult> {
    // Too many users are not an error: the call goes on with the shortened list and leaves a
    // warning in the log.
    if (userIDList.length > MAX_MUTED_PEERS) {
      const text = `userIDList.length:${userIDList.length} exceeds limit ${MAX_MUTED_PEERS}`;
      this.core.ssoLog.warn("setMessageRemindType", text);
    }
    const userIDs = userIDList.slice(0, MAX_MUTED_PEERS);
    const failures = await setC2CMessageRemindType(this.core, userIDs, messageRemindType);
    // If `b` of `a`, `b` and `c` is refused with code 7, the list is patched for `a` and `c`; the
    // result names these two as successes and `b` with 7 as the failure.
    const changedIDs = userIDs.filter((userID) => !failures.has(userID));
    this.list.patchMessageRemindType(
      changedIDs.map((userID) => `${TYPES.CONV_C2C}${userID}`),
      messageRemindType,
    );
    return {
      successUserIDList: changedIDs.map((userID) => ({ userID })),
      failureUserIDList: Array.from(failures, ([userID, code]) => ({ userID, code })),
    };
  }
}

/** Answers the users for whom it has not worked, with the service's codes. */
async function setC2CMessageRemindType(
  { common }: PluginCore,
  userIDs: readonly string[],
  remindType: string,
): Promise<Map<string, number>> {
  // Unlike groups, users need the remind type as a number here.
  const { ErrorList: failures } = await common.buildAndSendPacket({
    servcmd: "openim.set_c2c_peer_mute_notifications",
    data: {
      Peer_Account: [...userIDs],
      Mute_Notifications: toRemindTypeNumber(remindType) as RemindTypeNumber | undefined,
    },
    timeout: LONG_BREAK_MS,
  });
  // No `ErrorList` gives an empty map, which `setForUsers` takes as success for all. Should a user
  // be listed twice, the last code counts.
  return new Map((failures ?? []).map(({ Peer_Account, ErrorCode }) => [Peer_Account, ErrorCode]));
}

/**
 * Changes the current user's own membership entry, so other members' settings are not addressed.
 * The cast checks nothing at run time: the string is sent as given.
 */
async function setGroupMessageRemindType(
  { common }: PluginCore,
  groupID: string,
  remindType: string,
): Promise<void> {
  await common.buildAndSendPacket({
    servcmd: "group_open_http_svc.modify_group_member_info",
    data: {
      GroupId: groupID,
      Member_Account: common.getCurrentUserID(),
      MsgFlag: remindType as RemindType,
    },
    timeout: LONG_BREAK_MS,
  });
}
