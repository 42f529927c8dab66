import { QEPChatService, QEPStore, type MessageModel } from "#chat-engine";

/** Finds out what is said in voice messages, each once for as long as the page is open. */
export class VoiceToTextManager {
  private static instance: VoiceToTextManager | undefined;

  private isUseCache = true;
  private readonly convertCache = new Map<string, string>();

  static getInstance(): VoiceToTextManager {
    return (this.instance ??= new VoiceToTextManager());
  }

  async get({ ID }: Pick<MessageModel, "ID">): Promise<string> {
    const known = this.isUseCache ? this.convertCache.get(ID) : undefined;
    if (known) return known;

    const message = QEPStore.getInstance().getMessageModel(ID);
    if (!message) throw new Error("message not found");

    const { data } = await QEPChatService.getInstance().convertVoiceToText({ message });
    // Where nothing was understood, the next request asks again.
    if (data.result) this.convertCache.set(ID, data.result);
    return data.result ?? "";
  }

  clear(): void {
    this.convertCache.clear();
  }

  disableCache(): void {
    this.isUseCache = false;
  }

  enableCache(): void {
    this.isUseCache = true;
  }
}
