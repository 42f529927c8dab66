/*
 * Connects the editing of sent messages with the rest of the client. The editing code is loaded on
 * demand, whether the call comes through the registered API or through `modifyMessage`, while
 * changes to the conversation list go straight to the store.
 */
import { registerLateApi } from "../core/api/late-operations.ts";
import { ChatCore } from "../core/client-hub.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import type { MessageModification } from "./parsing/modification-notice.ts";

/**
 * An import that has succeeded is not run again, so both users of this loader get the same module.
 */
const loadEditing = () => import("./message-editing.ts");

/** Changes messages that are already sent. */
export class MessageAction {
  init(): void {
    registerLateApi({ apiNames: ["modifyMessage"], load: loadEditing });
  }

  async modifyMessage(message: ChatMessage): Promise<ChatResponse<{ message: ChatMessage }>> {
    return (await loadEditing()).modifyMessage(message);
  }

  /** Brings the last message of a conversation in line when it is the changed one. */
  updateConversationLastMessageByModify(
    conversationID: string,
    { time, sequence, messageVersion, cloudCustomData = "", elements }: MessageModification,
  ): void {
    // A change without elements is passed on with an empty type and null as its payload.
    const { type, content: payload } = elements?.[0] ?? { type: "", content: null };
    ChatCore.appStore.conversationStore.showEditedMessage(conversationID, {
      time,
      sequence,
      version: messageVersion,
      type,
      payload,
      cloudCustomData,
    });
  }
}
