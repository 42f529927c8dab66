import { registerApi, registerValidateConfig } from "../core/api/api-registry.ts";
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { readPositiveNumber } from "../core/utils/positive-number.ts";
import type { StepInput } from "../core/workflows/workflow-contents.ts";
import { registerWorkflowStep } from "../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { StatusError, StatusPush } from "../protocol/index.ts";
import type { ChatResponse, UserFailure } from "../records.ts";
import { decodeBase64Text } from "./base64-text.ts";

const MOST_QUERIED_USERS = 500;
const MOST_SUBSCRIBED_USERS = 100;

export interface UserStatus {
  readonly userID: string;
  readonly statusType: number;
  readonly customStatus: string;
  readonly onlineDevices?: readonly string[];
}

interface UserList {
  readonly userIDList: readonly string[];
}

/** Who is online, and the words that people put beside it. */
export class UserStatusModule {
  /** The current user's own words, in plain text. */
  private _customStatus = "";

  init(): void {
    for (const apiName of Object.keys(STATUS_RULES.auth)) registerApi({ apiName, context: this });
    registerValidateConfig(STATUS_RULES);
    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.USER_STATUS_UPDATE,
      this.handleReOnline,
      this,
    );

    const { notificationCenter } = ChatCore;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.USER_STATUS_UPDATE,
      this.handleStatusPush,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
  }

  /** Takes the text as the service sends it. */
  setCustomStatus(encodedText: string | undefined): void {
    this._customStatus = decodeBase64Text(encodedText);
  }

  async setSelfStatus({
    customStatus,
  }: {
    customStatus: string;
  }): Promise<ChatResponse<UserStatus>> {
    try {
      await buildAndSendPacket({
        servcmd: "im_open_status.ws_set_custom_status",
        data: { CustomStatus: customStatus },
      });
    } catch (error) {
      throw toChatError("setSelfStatus", error);
    }
    this._customStatus = customStatus;
    return answerWithLog(this.getSelfStatus(), `customStatus: ${customStatus}`);
  }

  async getUserStatus({
    userIDList,
  }: UserList): Promise<
    ChatResponse<{ successUserList: UserStatus[]; failureUserList: UserFailure[] }>
  > {
    if (userIDList.length === 1 && userIDList[0] === getCurrentUserID()) {
      return { code: 0, data: { successUserList: [this.getSelfStatus()], failureUserList: [] } };
    }

    const userIDs = userIDList.slice(0, readLimit("status_query_count", MOST_QUERIED_USERS));
    try {
      const answer = await buildAndSendPacket({
        servcmd: "im_open_status.ws_get_user_status",
        data: { To_Account: userIDs },
      });
      const successUserList = (answer.UserStatusList ?? []).map(
        ({ To_Account: userID, Status: statusType, CustomStatus, Detail }): UserStatus => ({
          userID,
          statusType,
          customStatus: decodeBase64Text(CustomStatus),
          onlineDevices: (Detail ?? [])
            .filter(({ Status }) => Status === "Online")
            .map(({ Platform }) => Platform),
        }),
      );
      const data = { successUserList, failureUserList: readFailures(answer.ErrorList) };
      return answerWithLog(data, `userIDList length: ${userIDList.length}`);
    } catch (error) {
      throw toChatError("getUserStatus", error);
    }
  }

  async subscribeUserStatus({
    userIDList,
  }: UserList): Promise<ChatResponse<{ failureUserList: UserFailure[] }>> {
    const userIDs = userIDList.slice(0, readLimit("status_sub_count", MOST_SUBSCRIBED_USERS));
    try {
      const { ErrorList } = await buildAndSendPacket({
        servcmd: "im_open_status.ws_status_subscribe",
        data: { To_Account: userIDs },
      });
      return describeSubscription(userIDList, ErrorList);
    } catch (error) {
      throw toChatError("subscribeUserStatus", error);
    }
  }

  /** Without users it ends all subscriptions. */
  async unsubscribeUserStatus({ userIDList = [] }: Partial<UserList> = {}): Promise<
    ChatResponse<{ failureUserList: UserFailure[] }>
  > {
    const userIDs = userIDList.slice(0, readLimit("status_unsub_count", MOST_SUBSCRIBED_USERS));
    try {
      const { ErrorList } = await buildAndSendPacket({
        servcmd: "im_open_status.ws_status_unsubscribe",
        data: userIDs.length > 0 ? { To_Account: userIDs } : { UnsubscribeAll: 1 },
      });
      return describeSubscription(userIDList, ErrorList);
    } catch (error) {
      throw toChatError("unsubscribeUserStatus", error);
    }
  }

  private handleStatusPush({ UserStatusList }: StatusPush): void {
    emitStatuses(
      UserStatusList.map(({ To_Account, Status, CustomStatus, Platform }) => ({
        userID: To_Account,
        statusType: Status,
        customStatus: decodeBase64Text(CustomStatus),
        ...(Platform && { onlineDevices: Platform }),
      })),
    );
  }

  /** Another device may have changed the words meanwhile. */
  private handleReOnline({
    data,
  }: StepInput<"sync-server-info-after-re-online", "user-status-update">): void {
    const known = this._customStatus;
    this.setCustomStatus(data.customStatus);
    if (this._customStatus !== known) emitStatuses([this.getSelfStatus()]);
  }

  private getSelfStatus(): UserStatus {
    return {
      userID: getCurrentUserID(),
      statusType: TYPES.USER_STATUS_ONLINE,
      customStatus: this._customStatus,
    };
  }

  private reset(): void {
    this._customStatus = "";
  }
}

const requiredUsers = { required: true, rules: ["array"], allowEmpty: false };

const STATUS_RULES = {
  auth: {
    setSelfStatus: true,
    getUserStatus: true,
    subscribeUserStatus: true,
    unsubscribeUserStatus: true,
  },
  params: {
    setSelfStatus: { customStatus: { required: true, rules: ["string"], allowEmpty: true } },
    getUserStatus: { userIDList: requiredUsers },
    subscribeUserStatus: { userIDList: requiredUsers },
    unsubscribeUserStatus: { userIDList: { rules: ["array"], allowEmpty: true } },
  },
};

function readLimit(setting: string, byDefault: number): number {
  return readPositiveNumber(ChatCore.store.get("cloudConfig")?.get(setting), byDefault);
}

function readFailures(errors: readonly StatusError[] = []): UserFailure[] {
  return errors.map(({ Invalid_Account, To_Account, ErrorCode, ErrorInfo }) => ({
    userID: Invalid_Account || To_Account,
    code: ErrorCode,
    message: ErrorInfo,
  }));
}

function describeSubscription(
  userIDList: readonly string[],
  errors?: readonly StatusError[],
): ChatResponse<{ failureUserList: UserFailure[] }> {
  const failureUserList = readFailures(errors);
  return answerWithLog(
    { failureUserList },
    `userID length:${userIDList.length} failCount: ${failureUserList.length}`,
  );
}

function emitStatuses(data: readonly UserStatus[]): void {
  const name = EVENT.USER_STATUS_UPDATED;
  ChatCore.notificationCenter.emitOuterEvent(name, { name, data });
}
