import { parseRecord } from "#common";
import { QEPConversationService, QEPStore } from "#chat-engine";

import { emojiKeysToNames } from "../../emoji/emoji-text.ts";
import type { EditorPart } from "../editor-part.ts";

/**
 * Keeps what was written and not sent. A draft is in the editor while its conversation is open, and with the
 * conversation, which shows its abstract in the list, while it is not.
 */
export class DraftManager {
  private static instance: DraftManager | undefined;

  static getInstance(): DraftManager {
    return (this.instance ??= new DraftManager());
  }

  /** Blanks alone are no draft. */
  setStore(conversationID: string, html: string, abstract: string): void {
    if (conversationID && abstract.trim()) void this.store(conversationID, { html, abstract });
  }

  /** Hands the draft over, if there is one: it is no longer kept here. */
  getStore(conversationID: string, setContent: (html: string) => void): void {
    const model = QEPStore.getInstance().getConversationModel(conversationID);
    // The model gets a new draft a moment later than the conversation.
    const draft = parseRecord(model?.getConversation().draftText);
    if (!draft) return;

    if (typeof draft.html === "string") setContent(draft.html);
    void this.store(conversationID);
  }

  generateAbstract(parts: readonly EditorPart[]): string {
    return parts
      .map((part) => (part.type === "text" ? emojiKeysToNames(part.payload.text) : ""))
      .join("");
  }

  private async store(conversationID: string, draftInfo?: object): Promise<void> {
    try {
      await QEPConversationService.getInstance().setConversationDraft({
        conversationID,
        draftInfo,
      });
    } catch (error) {
      console.warn(`DraftManager: the draft of ${conversationID} cannot be kept.`, error);
    }
  }
}
