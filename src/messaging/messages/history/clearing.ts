/*
 * Clears a conversation on the service first and only then on this client. An unknown conversation
 * is refused before any request goes out. If a request fails, the error goes to the caller and the
 * local steps at the end are not reached, so local messages are not dropped while the service
 * still lists them.
 */
import { answerWithLog } from "../../core/api/logged-answer.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { ConversationKind } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";

const CONVERSATION_NOT_FOUND = 2500;

/** Deletes all messages of a conversation for this user. Loaded when somebody does so. */
export class HistoryClearing {
  constructor(private readonly core: PluginCore) {}

  async clearHistoryMessage(
    conversationID: string,
  ): Promise<ChatResponse<{ conversationID: string }>> {
    const { appStore, apiMap, common, message } = this.core;
    const { conversationStore } = appStore;
    const details = { moreMessage: `convID:${conversationID}` };
    // Stands outside the try, so this error isn't converted a second time by the catch.
    if (!conversationStore.getConversation(conversationID)) {
      throw toChatError("clearHistoryMessage", { errorCode: CONVERSATION_NOT_FOUND }, details);
    }

    const isC2C = common.isC2CConv(conversationID);
    // With a string as its pattern, replace takes away only the first match, so the same letters
    // later in the ID stay.
    const target = conversationID.replace(isC2C ? TYPES.CONV_C2C : TYPES.CONV_GROUP, "");
    try {
      // Without the plug-in this yields undefined and the clearing goes on. With it, a failed call
      // ends in the catch, and the clear request is not sent.
      await (apiMap as ReadOperations).setMessageRead?.({ conversationID });
      await common.buildAndSendPacket({
        servcmd: "recentcontact.clear_msg",
        data: {
          From_Account: common.getCurrentUserID(),
          ...(isC2C
            ? { Type: ConversationKind.C2C, To_Account: target }
            : { Type: ConversationKind.GROUP, ToGroupid: target }),
        },
      });
    } catch (error) {
      throw toChatError("clearHistoryMessage", error, details);
    }

    message.messageHistory.forgetConversation(conversationID);
    conversationStore.showClearedHistory(conversationID);
    return answerWithLog({ conversationID }, `convID:${conversationID}`);
  }
}

/** There only while the Conversation plug-in is installed. */
interface ReadOperations {
  setMessageRead?(options: { conversationID: string }): Promise<unknown>;
}
