import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isTopic } from "../core/shared/conversation-ids.ts";
import { toRemindType } from "../core/shared/remind-types.ts";
import type { RemindTypePush } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { setC2CMessageRemindType, setGroupMessageRemindType } from "./remind-type-requests.ts";

interface RemindTypeOptions {
  /** Wins when users are given too. */
  readonly groupID?: string;
  readonly userIDList?: readonly string[];
  readonly messageRemindType: string;
}

type RemindTypeResult =
  | { readonly groupID: string; readonly messageRemindType: string }
  | {
      readonly successUserIDList: readonly { readonly userID: string }[];
      readonly failureUserIDList: readonly { readonly userID: string; readonly code: number }[];
    };

const MOST_USERS = 30;

/** How the user wants to hear of a conversation's new messages: with a notice, silently, or not at all. */
export class SetMessageRemindType {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  async setMessageRemindType(options: RemindTypeOptions): Promise<ChatResponse<RemindTypeResult>> {
    const { groupID, userIDList, messageRemindType } = options;
    const functionName = "setMessageRemindType";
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

  /** The user has changed it on another device. For groups the Group plug-in hears of that. */
  handleC2CMessageRemindTypeSync(notices: RemindTypePush["C2cNotifyMsgArray"]): void {
    for (const { MuteNotificationsSync: change } of notices) {
      if (!change?.To_Account) continue;

      const conversationIDs = change.To_Account.map((userID) => `${TYPES.CONV_C2C}${userID}`);
      this.list.patchMessageRemindType(conversationIDs, toRemindType(change.MuteNotifications));
    }
  }

  private async setForGroup(groupID: string, messageRemindType: string): Promise<RemindTypeResult> {
    await setGroupMessageRemindType(this.core, groupID, messageRemindType);
    if (!isTopic(groupID)) {
      this.list.patchMessageRemindType([`${TYPES.CONV_GROUP}${groupID}`], messageRemindType);
    }
    return { groupID, messageRemindType };
  }

  private async setForUsers(
    userIDList: readonly string[],
    messageRemindType: string,
  ): Promise<RemindTypeResult> {
    if (userIDList.length > MOST_USERS) {
      const text = `userIDList.length:${userIDList.length} exceeds limit ${MOST_USERS}`;
      this.core.ssoLog.warn("setMessageRemindType", text);
    }
    const userIDs = userIDList.slice(0, MOST_USERS);
    const failures = await setC2CMessageRemindType(this.core, userIDs, messageRemindType);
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
