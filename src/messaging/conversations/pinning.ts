/*
 * Pins or unpins a conversation at the service first and in the local list second, so a refused or
 * timed-out request leaves the list as it was. Calls that would change nothing are answered
 * without a request. The system conversation is the exception to the order: it is pinned in the
 * local list only.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isC2CConv } from "../core/shared/conversation-ids.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import { ConversationKind, PinOperationType } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";

interface PinOptions {
  readonly conversationID: string;
  readonly isPinned: boolean;
}

/** Keeps conversations on top of the list, on all devices of the user. Loaded with the first pin that is set here. */
export class PinConversation {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  async pinConversation({
    conversationID,
    isPinned,
  }: PinOptions): Promise<ChatResponse<{ conversationID: string }>> {
    const text = `conversationID:${conversationID} isPinned:${isPinned}`;
    // The same answer serves a call with nothing to do and one that has been carried out.
    const answer = answerWithLog({ conversationID }, text);
    const isSystem = conversationID === TYPES.CONV_SYSTEM;
    const known = this.list.getLocalConversation(conversationID);
    // A conversation that the list doesn't hold has no known state, so its request still goes out,
    // unless it is the system conversation, which then has nothing to pin.
    if (known?.isPinned === isPinned || (isSystem && !known)) return answer;

    try {
      if (!isSystem) await this.requestPin(conversationID, isPinned);
    } catch (error) {
      // The original failure is wrapped with the operation's name and its parameters, and the list
      // below is not touched.
      throw toChatError("pinConversation", error, { moreMessage: text });
    }

    this.list.setPinned([conversationID], isPinned);
    return answer;
  }

  /**
   * The service wants the partner's own ID, so the prefix is cut off: "C2Cbob" becomes "bob".
   * Whatever isn't one-to-one is sent as a group, which holds because the caller keeps the system
   * conversation out.
   */
  private async requestPin(conversationID: string, isPinned: boolean): Promise<void> {
    const { buildAndSendPacket, getCurrentUserID } = this.core.common;
    const conversation = isC2CConv(conversationID)
      ? {
          Type: ConversationKind.C2C,
          To_Account: conversationID.slice(TYPES.CONV_C2C.length),
        }
      : {
          Type: ConversationKind.GROUP,
          GroupId: conversationID.slice(TYPES.CONV_GROUP.length),
        };
    await buildAndSendPacket({
      servcmd: "recentcontact.top",
      data: {
        From_Account: getCurrentUserID(),
        OperationType: isPinned ? PinOperationType.PIN : PinOperationType.UNPIN,
        RecentContactItem: [conversation],
      },
      timeout: LONG_BREAK_MS,
    });
  }
}
