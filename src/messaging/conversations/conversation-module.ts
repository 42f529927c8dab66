import { SyncConversationHandler } from "./conversation-list-sync.ts";

/** What the client itself does about conversations. The rest comes with the Conversation plug-in. */
export class ConversationModule {
  readonly syncConversationHandler = new SyncConversationHandler();

  constructor() {
    this.syncConversationHandler.init();
  }
}
