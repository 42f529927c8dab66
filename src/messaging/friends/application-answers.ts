/*
 * Sends the user's decisions on friend requests to the service. Accepting, refusing and deleting
 * run through `settle`, which checks the verdict on the one user concerned and turns a failure
 * into a chat error that names the operation. They leave the local list alone. Marking as read is
 * different: it carries no verdict on a user, and on success it resets the unread count itself
 * through the shared handler.
 */
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import {
  type AccountResults,
  type FriendApplicationType,
  FriendResponse,
} from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import { checkResult } from "./account-results.ts";
import type { FriendApplicationHandler } from "./applications.ts";

const APPLICATION_NOT_FOUND = 2716;

/** What the user does about friend requests. Loaded when somebody looks at them. */
export class FriendApplicationAnswers {
  constructor(
    private readonly core: PluginCore,
    private readonly applications: FriendApplicationHandler,
  ) {}

  acceptFriendApplication({
    userID,
    remark,
    type,
  }: {
    readonly userID: string;
    readonly remark?: string;
    readonly type?: string;
  }): Promise<ChatResponse<object>> {
    const { SNS_APPLICATION_AGREE, SNS_APPLICATION_AGREE_AND_ADD } = FriendResponse;
    // Anything but a plain agreement, a missing type included, becomes "agree and add".
    const action =
      type === SNS_APPLICATION_AGREE ? SNS_APPLICATION_AGREE : SNS_APPLICATION_AGREE_AND_ADD;
    return settle("acceptFriendApplication", () => this.respond(userID, action, remark));
  }

  refuseFriendApplication({ userID }: { readonly userID: string }): Promise<ChatResponse<object>> {
    const action = FriendResponse.SNS_APPLICATION_REJECT;
    return settle("refuseFriendApplication", () => this.respond(userID, action));
  }

  deleteFriendApplication({
    userID,
    type,
  }: {
    readonly userID: string;
    readonly type: FriendApplicationType;
  }): Promise<ChatResponse<object>> {
    const { common } = this.core;
    return settle("deleteFriendApplication", () => {
      // Looked up by user and direction together, so a request in the other direction doesn't
      // count. The throw happens while `settle` runs this function inside its try block, so it
      // reaches the caller as a rejected promise under this operation's name.
      if (!this.applications.has(userID, type)) {
        throw new ChatError({ code: APPLICATION_NOT_FOUND });
      }
      return common.buildAndSendPacket({
        servcmd: "sns.pendency_delete",
        data: { From_Account: common.getCurrentUserID(), To_Account: [userID], PendencyType: type },
      });
    });
  }

  async setFriendApplicationRead(): Promise<ChatResponse<object>> {
    const { common } = this.core;
    try {
      await common.buildAndSendPacket({
        servcmd: "sns.pendency_report",
        data: {
          From_Account: common.getCurrentUserID(),
          LatestPendencyTimeStamp: this.applications.findReadTime(),
        },
      });
    } catch (error) {
      throw toChatError("setFriendApplicationRead", error);
    }
    // Reached only when the service has taken the report. After a failure the unread count stays,
    // and no event goes out.
    this.applications.onApplicationRead();
    return { code: 0, data: {} };
  }

  private respond(
    userID: string,
    ResponseAction: FriendResponse,
    Remark?: string,
  ): Promise<AccountResults> {
    // The user is sent as a list of one, which is why `settle` needs to look at one result only.
    const { common } = this.core;
    return common.buildAndSendPacket({
      servcmd: "sns.friend_response",
      data: {
        From_Account: common.getCurrentUserID(),
        ResponseFriendItem: [{ To_Account: userID, ResponseAction, Remark }],
      },
    });
  }
}

/** Only the push that follows changes the list. */
async function settle(
  operation: string,
  request: () => Promise<AccountResults>,
): Promise<ChatResponse<object>> {
  try {
    // Both the request and the verdict have to be inside the try block: a request can come back
    // normally and still carry a failure code for the user, which checkResult throws.
    checkResult((await request()).ResultItem);
    return { code: 0, data: {} };
  } catch (error) {
    throw toChatError(operation, error);
  }
}
