import type { ChatConversation } from "#messaging";

import { ConversationModel } from "../models/conversation-model.ts";
import { isUnchanged, takeSnapshot } from "./record-snapshot.ts";
import { SubStore, type UpdateValue } from "./sub-store.ts";

export interface ConversationState {
  /** "C2C" and a user ID, or "GROUP" and a group ID; empty when no conversation is open. */
  currentConversationID: string;
  /** Told each time the user opens a conversation, also the one that is open already. */
  openedConversationID: string;
  totalUnreadCount: number;
  conversationList: ConversationModel[];
  /** Whether the service has said what is on it. Until then it is empty for everybody. */
  isListKnown: boolean;
  currentConversation: ConversationModel | null | undefined;
  /** How the user lost a group: 4 removed, 5 dismissed, 8 quit; 0 when it can be used again. */
  operationTypeMap: Map<string, number>;
  /** Where messages of the user have failed, with the time of the newest. */
  unsentMessageTimes: ReadonlyMap<string, number>;
}

export interface ConversationChanges {
  conversationList: readonly (ChatConversation | ConversationModel)[];
  operationTypeMap: { readonly conversationID: string; readonly operationType?: number };
}

export class ConversationStore extends SubStore<ConversationState, ConversationChanges> {
  /** The client hands over its whole list whenever one conversation changes. The others keep their models. */
  private readonly knownModels = new WeakMap<ChatConversation, KnownModel>();

  constructor() {
    super(() => ({
      currentConversationID: "",
      openedConversationID: "",
      totalUnreadCount: 0,
      conversationList: [],
      isListKnown: false,
      currentConversation: undefined,
      operationTypeMap: new Map(),
      unsentMessageTimes: new Map(),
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
      const operationType = operationTypes.get(conversation.conversationID) ?? 0;
      if (!(conversation instanceof ConversationModel)) {
        return this.toModel(conversation, operationType);
      }
      conversation.updateOperationType(operationType);
      return conversation;
    });
    super.update("conversationList", models);
  }

  private toModel(conversation: ChatConversation, operationType: number): ConversationModel {
    const known = this.knownModels.get(conversation);
    const isSame =
      known?.model.operationType === operationType && isUnchanged(conversation, known.snapshot);
    if (isSame) return known.model;

    const model = new ConversationModel(conversation);
    model.updateOperationType(operationType);
    this.knownModels.set(conversation, { model, snapshot: takeSnapshot(conversation) });
    return model;
  }
}

interface KnownModel {
  readonly model: ConversationModel;
  readonly snapshot: readonly unknown[];
}
