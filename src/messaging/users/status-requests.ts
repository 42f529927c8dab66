/*
 * Carries the requests about online status: setting the user's own words, asking for the status of
 * others, and starting or ending subscriptions. Each method cuts its list of users to a limit
 * where it has one, sends a packet and turns the answer into public records. A rejected request
 * becomes a chat error that names the method, whereas single users whom the service turns down are
 * listed in the answer. The user's own status lives in the status module, which is changed and
 * read here.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { readPositiveNumber } from "../core/utils/positive-number.ts";
import { MAX_ASKED_STATUSES, MAX_SUBSCRIBED_USERS, type StatusError } from "../protocol/index.ts";
import type { ChatResponse, UserFailure } from "../records.ts";
import { decodeBase64Text } from "./base64-text.ts";
import type { UserStatus, UserStatusModule } from "./user-status.ts";

interface UserList {
  readonly userIDList: readonly string[];
}

/** Asks who is online, and tells others the user's own words. Loaded for those who want to see this. */
export class StatusRequests {
  constructor(private readonly status: UserStatusModule) {}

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
    // This comes after the request, so a refusal leaves the user's own status as it was. The
    // answer below is read from the module after the change.
    this.status.handleOwnWords(customStatus);
    return answerWithLog(this.status.getSelfStatus(), `customStatus: ${customStatus}`);
  }

  async getUserStatus({
    userIDList,
  }: UserList): Promise<
    ChatResponse<{ successUserList: UserStatus[]; failureUserList: UserFailure[] }>
  > {
    // This shortcut needs the user to be the only one asked for. In a longer list the own ID goes
    // to the service like the others.
    if (userIDList.length === 1 && userIDList[0] === getCurrentUserID()) {
      return {
        code: 0,
        data: { successUserList: [this.status.getSelfStatus()], failureUserList: [] },
      };
    }

    // IDs past the limit are not sent: with a limit of 2, the list a, b, c asks for a and b only.
    // The log line below still counts all three.
    const userIDs = userIDList.slice(0, readLimit("status_query_count", MAX_ASKED_STATUSES));
    try {
      const answer = await buildAndSendPacket({
        servcmd: "im_open_status.ws_get_user_status",
        data: { To_Account: userIDs },
      });
      // A missing list counts as empty. Devices are filtered by their own status, so a user can be
      // listed here with no online devices at all.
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
    const userIDs = userIDList.slice(0, readLimit("status_sub_count", MAX_SUBSCRIBED_USERS));
    try {
      const { ErrorList } = await buildAndSendPacket({
        servcmd: "im_open_status.ws_status_subscribe",
        data: { To_Account: userIDs },
      });
      // The call succeeds even if some users were turned down, so callers have to look at
      // failureUserList.
      return describeSubscription(userIDList, ErrorList);
    } catch (error) {
      throw toChatError("subscribeUserStatus", error);
    }
  }

  /** Without users it ends all subscriptions. */
  async unsubscribeUserStatus({ userIDList = [] }: Partial<UserList> = {}): Promise<
    ChatResponse<{ failureUserList: UserFailure[] }>
  > {
    const userIDs = userIDList.slice(0, readLimit("status_unsub_count", MAX_SUBSCRIBED_USERS));
    try {
      // An explicitly empty array counts as no users too. A caller whose list was filtered down to
      // nothing ends all subscriptions with it.
      const { ErrorList } = await buildAndSendPacket({
        servcmd: "im_open_status.ws_status_unsubscribe",
        data: userIDs.length > 0 ? { To_Account: userIDs } : { UnsubscribeAll: 1 },
      });
      return describeSubscription(userIDList, ErrorList);
    } catch (error) {
      throw toChatError("unsubscribeUserStatus", error);
    }
  }
}

/**
 * The setting is read anew for each request, so a changed cloud configuration counts from the next
 * call on.
 */
function readLimit(setting: string, byDefault: number): number {
  return readPositiveNumber(ChatCore.store.get("cloudConfig")?.get(setting), byDefault);
}

function readFailures(errors: readonly StatusError[] = []): UserFailure[] {
  // The account is named by either of two fields, and an empty Invalid_Account falls through to
  // To_Account.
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
