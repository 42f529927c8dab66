/*
 * Writes the draft straight into the conversation held by the local list and then announces the
 * list as changed. An ID that the list doesn't hold rejects the promise with CONV_NOT_FOUND, and
 * nothing is written or announced.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { CONVERSATION_ERROR } from "./plugin-errors.ts";

interface DraftOptions {
  readonly conversationID: string;
  /** The empty text removes the draft. */
  readonly draftText: string;
}

/** Keeps what the user has typed and not sent. It never leaves the device and ends with the session. */
export class SetConversationDraft {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  async setConversationDraft({
    conversationID,
    draftText,
  }: DraftOptions): Promise<ChatResponse<{ conversation: ChatConversation }>> {
    const functionName = "setConversationDraft";
    // Only the length of the draft goes into the log and the error, so what the user typed appears
    // in neither.
    const text = `conversationID:${conversationID} length:${draftText.length}`;
    this.core.ssoLog.debug(functionName, text);
    const conversation = this.list.getLocalConversation(conversationID);
    if (!conversation) {
      const code = CONVERSATION_ERROR.CONV_NOT_FOUND;
      throw new this.core.common.ChatError({ functionName, code, moreMessage: text });
    }

    // The text has to be in place before the update goes out, or listeners would read the old
    // draft.
    conversation.setDraftText(draftText);
    this.list.emitConversationListUpdate();
    return { code: 0, data: { conversation } };
  }
}
