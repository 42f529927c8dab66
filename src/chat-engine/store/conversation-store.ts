import type { ChatConversation } from "#messaging";

import { ConversationModel } from "../models/conversation-model.ts";
import { SubStore, type UpdateValue } from "./sub-store.ts";

export interface ConversationState {
  /** "C2C" and a user ID, or "GROUP" and a group ID; empty when no conversation is open. */
  currentConversationID: string;
  totalUnreadCount: number;
  conversationList: ConversationModel[];
  currentConversation: ConversationModel | null | undefined;
  /** How the user lost a group: 4 removed, 5 dismissed, 8 quit; 0 when it can be used again. */
  operationTypeMap: Map<string, number>;
}

export interface ConversationChanges {
  conversationList: readonly (ChatConversation | ConversationModel)[];
  operationTypeMap: { readonly conversationID: string; readonly operationType?: number };
}

export class ConversationStore extends SubStore<ConversationState, ConversationChanges> {
  constructor() {
    super(() => ({
      currentConversationID: "",
      totalUnreadCount: 0,
      conversationList: [],
      currentConversation: undefined,
      operationTypeMap: new Map(),
    }));
  }

  override update<Key extends keyof ConversationState>(
    key: Key,
    value: UpdateValue<ConversationState, ConversationChanges, Key>,
  ): void {
    if (key === "conversationList") {
      this.takeList(value as ConversationChanges["conversationList"]);
    } else if (key === "operationTypeMap") {
      const { conversationID, operationType = 0 } =
        value as ConversationChanges["operationTypeMap"];
      this.getData("operationTypeMap").set(conversationID, operationType);
    } else {
      super.update(key, value);
    }
  }

  getModel(conversationID: string): ConversationModel | undefined {
    return this.getData("conversationList").find(
      (model) => model.conversationID === conversationID,
    );
  }

  private takeList(conversations: ConversationChanges["conversationList"]): void {
    const operationTypes = this.getData("operationTypeMap");
    const models = conversations.map((conversation) => {
      const model =
        conversation instanceof ConversationModel
          ? conversation
          : new ConversationModel(conversation);
      model.updateOperationType(operationTypes.get(model.conversationID) ?? 0);
      return model;
    });
    super.update("conversationList", models);
  }
}
