import { GroupNoticeType, payloadOf, TYPES, type ChatMessage } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { ConversationModel } from "../models/conversation-model.ts";

/** Of the notices about groups, those that end the user's part in one, and those that begin it. */
const { REMOVED, DISMISSED, QUIT, BANNED_FROM_LIVE_GROUP, JOINED, CREATED, INVITED } =
  GroupNoticeType;

const endings: readonly number[] = [REMOVED, DISMISSED, QUIT];
const beginnings: readonly number[] = [JOINED, CREATED, INVITED];

/** Marks the listed conversations of groups that the user has lost, and takes the mark off who is back. */
export class LostGroups extends ClientAccess {
  /** Answers whether the list has changed. */
  takeNotices(messages: readonly ChatMessage[]): boolean {
    const changedIDs = new Set<string>();
    for (const message of messages) {
      const mark = payloadOf(message, TYPES.MSG_GRP_SYS_NOTICE)?.operationType;
      if (mark === undefined) continue;

      const conversationID = `${TYPES.CONV_GROUP}${message.to}`;
      if (mark === BANNED_FROM_LIVE_GROUP) this.markOpen(conversationID, REMOVED);
      else if (this.canChange(conversationID, mark)) {
        const operationType = endings.includes(mark) ? mark : 0;
        this.store.update("conversation", "operationTypeMap", { conversationID, operationType });
        changedIDs.add(conversationID);
      }
    }
    if (changedIDs.size === 0) return false;

    // A changed one gets a new model, by which the screens see which entry to draw again.
    const list = this.store
      .getData("conversation", "conversationList")
      .map((model) => (changedIDs.has(model.conversationID) ? model.getConversation() : model));
    this.store.update("conversation", "conversationList", list);
    return true;
  }

  /** Live groups leave the list at once: only whoever looks at one reads there that it is lost. */
  private markOpen(conversationID: string, operationType: number): void {
    const open = this.store.getData("conversation", "currentConversation");
    if (open?.conversationID !== conversationID) return;

    const model = new ConversationModel(open.getConversation());
    model.updateOperationType(operationType);
    this.store.update("conversation", "currentConversation", model);
  }

  private canChange(conversationID: string, mark: number): boolean {
    if (endings.includes(mark))
      return this.store.getConversationModel(conversationID) !== undefined;

    // Whoever has deleted the chat is back in the group before it is listed again.
    const present = this.store.getData("conversation", "operationTypeMap").get(conversationID) ?? 0;
    return present > 0 && beginnings.includes(mark);
  }
}
