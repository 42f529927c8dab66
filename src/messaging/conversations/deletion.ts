/*
 * Deletes conversations in two groups: those the service does not keep are removed only here, the
 * others are first deleted at the service and then here. The IDs from both groups form the answer,
 * and an empty answer becomes an error. The local group has to go first, because the request is
 * built from what is still on the list.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isC2CConv } from "../core/shared/conversation-ids.ts";
import {
  ConversationKind,
  MAX_DELETED_CONVERSATIONS,
  type DeleteConversationsRequest,
} from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { CONVERSATION_ERROR } from "./plugin-errors.ts";

interface DeleteOptions {
  /** Only the first 100 are deleted. */
  readonly conversationIDList: readonly string[];
  /** The messages too, for this user alone. True unless given. */
  readonly clearHistoryMessage?: boolean;
}

/** Takes conversations off the list, here and on the user's other devices. Loaded when somebody does it. */
export class DeleteConversation {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  deleteConversation(conversationID: string): Promise<ChatResponse<{ conversationID: string }>>;
  deleteConversation(
    options: DeleteOptions,
  ): Promise<ChatResponse<{ conversationIDList: string[] }>>;
  async deleteConversation(
    target: string | DeleteOptions,
  ): Promise<ChatResponse<{ conversationID: string } | { conversationIDList: string[] }>> {
    // A single ID is treated as a list of one and always clears the history.
    const { conversationIDList, clearHistoryMessage = true }: DeleteOptions =
      typeof target === "string" ? { conversationIDList: [target] } : target;
    // Cut before duplicates are removed, so repeated IDs count towards the limit: 100 IDs of which
    // two are equal leave 99, and a 101st is not moved up.
    const conversationIDs = [...new Set(conversationIDList.slice(0, MAX_DELETED_CONVERSATIONS))];
    const text = `conversationIDList:${conversationIDs} clearHistoryMessage:${clearHistoryMessage}`;
    try {
      // The elements are evaluated in order. What the first call removes no longer passes the list
      // check of the second and is not sent. If the request then fails, those local deletions stay
      // done although the whole call rejects.
      const deletedIDs = [
        ...this.deleteWithoutService(conversationIDs),
        ...(await this.deleteAtService(conversationIDs, clearHistoryMessage)),
      ];
      // Reached by an empty selection, by IDs that are not on the list, and when the service has
      // refused every item. Thrown inside the try, so it gets the operation's name and the log
      // text like other failures.
      if (deletedIDs.length === 0) {
        throw new this.core.common.ChatError({ code: CONVERSATION_ERROR.CONV_NOT_FOUND });
      }
      // The answer has the shape of the question: one ID for a string, a list for options.
      return answerWithLog(
        typeof target === "string"
          ? { conversationID: deletedIDs[0] }
          : { conversationIDList: deletedIDs },
        text,
      );
    } catch (error) {
      throw toChatError("deleteConversation", error, { moreMessage: text });
    }
  }

  /** The service keeps no conversation for its own notices, nor for groups that the user has left. */
  private deleteWithoutService(conversationIDs: readonly string[]): string[] {
    return this.list.deleteLocalConversations(
      conversationIDs.filter(
        (conversationID) => !isC2CConv(conversationID) && !this.isJoinedGroup(conversationID),
      ),
    );
  }

  private async deleteAtService(
    conversationIDs: readonly string[],
    clearHistoryMessage: boolean,
  ): Promise<string[]> {
    const items = conversationIDs
      .filter((conversationID) => this.list.hasLocalConversation(conversationID))
      .map(toContactItem);
    // Spares the request when nothing is left for the service.
    if (items.length === 0) return [];

    const { ResultItem: results } = await this.core.common.buildAndSendPacket({
      servcmd: "recentcontact.batch_delete",
      data: {
        From_Account: this.core.common.getCurrentUserID(),
        ContactItem: items,
        ClearRamble: clearHistoryMessage ? 1 : 0,
      },
    });
    // The service judges each item on its own. If one of three comes back with a code other than
    // 0, two IDs are returned, and the third conversation stays on the list without an error.
    const deletedIDs = (results ?? [])
      .filter(({ ResultCode: code }) => code === 0)
      .map(({ Type: kind, To_Account: userID, ToGroupid: groupID }) =>
        kind === ConversationKind.C2C
          ? `${TYPES.CONV_C2C}${userID}`
          : `${TYPES.CONV_GROUP}${groupID}`,
      );
    this.list.deleteLocalConversations(deletedIDs);
    return deletedIDs;
  }

  private isJoinedGroup(conversationID: string): boolean {
    const groupID = conversationID.slice(TYPES.CONV_GROUP.length);
    return this.core.appStore.groupStore.getGroup(groupID) !== undefined;
  }
}

/**
 * Users and groups go into different fields, each without the prefix of the conversation ID.
 */
function toContactItem(conversationID: string): DeleteConversationsRequest["ContactItem"][number] {
  return isC2CConv(conversationID)
    ? { To_Account: conversationID.slice(TYPES.CONV_C2C.length), Type: ConversationKind.C2C }
    : { ToGroupid: conversationID.slice(TYPES.CONV_GROUP.length), Type: ConversationKind.GROUP };
}
