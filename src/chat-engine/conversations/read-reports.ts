import { ClientAccess } from "../engine/client-access.ts";
import { nextFrame } from "./once-per-frame.ts";

/** Tells the service what the user has read. A report covers all that has come by then, so one at a time will do. */
export class ReadReports extends ClientAccess {
  private readonly conversationsOnTheirWay = new Set<string>();
  private readonly conversationsWithNews = new Set<string>();

  async report(conversationID: string): Promise<void> {
    if (this.conversationsOnTheirWay.has(conversationID)) {
      this.conversationsWithNews.add(conversationID);
      return;
    }

    this.conversationsOnTheirWay.add(conversationID);
    try {
      // What has come is drawn first. One report covers all that a frame brings.
      await nextFrame();
      this.conversationsWithNews.delete(conversationID);
      const report = () => this.getEngine().QEPConversation.setMessageRead(conversationID);
      do await this.untilAnswered(report);
      while (this.conversationsWithNews.delete(conversationID));
    } catch (error) {
      // The next message, or opening the conversation again, reports anew.
      console.warn(`QEPConversationService could not mark ${conversationID} as read.`, error);
    }
    this.conversationsOnTheirWay.delete(conversationID);
    this.conversationsWithNews.delete(conversationID);
  }
}
