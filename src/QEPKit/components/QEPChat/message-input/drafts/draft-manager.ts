import { parseRecord, readText, type JsonRecord } from "#common";
import { QEPConversationService, QEPStore, type StoreValue } from "#chat-engine";

import { translate } from "../../../../shared/translate.ts";
import { emojiKeysToNames } from "../../emoji/emoji-text.ts";
import type { EditorPart } from "../editor-part.ts";

type Quote = StoreValue<"chat", "quoteMessage">;

const namesOfFiles = {
  image: "QEPChat.图片",
  video: "QEPChat.视频",
  file: "QEPChat.文件",
} as const;

/**
 * Keeps what was written and not sent. A draft is in the editor while its conversation is open, and with the
 * conversation, which shows its abstract in the list, while it is not.
 */
export class DraftManager {
  private static instance: DraftManager | undefined;

  /** Only the IDs of quoted messages outlive the page. */
  private readonly quoteMessageMap = new Map<string, Quote["message"]>();

  private readonly otherWindows = new BroadcastChannel("drafts");

  /** Hears which draft another window has taken over. */
  handleTaken: (conversationID: string, html: string) => void = () => {};

  private constructor() {
    this.otherWindows.onmessage = ({ data }: MessageEvent<[string, string]>) =>
      this.handleTaken(...data);
  }

  static getInstance(): DraftManager {
    return (this.instance ??= new DraftManager());
  }

  /**
   * Blanks alone are no draft, and take the place of an earlier one. With files in it, a draft also has an abstract
   * without them.
   */
  setStore(
    conversationID: string,
    html: string,
    abstract: string,
    quote: Quote = {},
    textAbstract = abstract,
  ): void {
    if (!conversationID) return;

    const { message, type } = quote;
    if (message) this.quoteMessageMap.set(message.ID, message);
    const draft = {
      html,
      abstract,
      ...(textAbstract !== abstract && { textAbstract }),
      ...(message && { messageID: message.ID, type }),
    };
    void this.store(conversationID, abstract.trim() || message ? draft : undefined);
  }

  findMarkup(conversationID: string): string {
    return readText(readDraft(conversationID)?.html);
  }

  /** Hands the draft over, if there is one: it is no longer kept here. */
  getStore(conversationID: string, setContent: (html: string) => void): void {
    const draft = readDraft(conversationID);
    if (!draft) return;

    const { messageID, type } = draft;
    setContent(readText(draft.html));
    const message = this.quoteMessageMap.get(String(messageID));
    if (message && !message.isRevoked) {
      QEPStore.getInstance().update("chat", "quoteMessage", { message, type } as Quote);
    }
    void this.store(conversationID);
  }

  /** Other windows give up what goes on here. */
  tellTaken(conversationID: string, html: string): void {
    this.otherWindows.postMessage([conversationID, html]);
  }

  generateAbstract(parts: readonly EditorPart[]): string {
    return parts
      .map((part) =>
        part.type === "text"
          ? emojiKeysToNames(part.payload.text)
          : translate(namesOfFiles[part.type]),
      )
      .join("");
  }

  private async store(conversationID: string, draftInfo?: object): Promise<void> {
    const service = QEPConversationService.getInstance();
    if (!draftInfo && !service.getConversationDraft(conversationID)) return;

    await service.setConversationDraft({ conversationID, draftInfo });
  }
}

function readDraft(conversationID: string): JsonRecord | undefined {
  return parseRecord(QEPConversationService.getInstance().getConversationDraft(conversationID));
}
