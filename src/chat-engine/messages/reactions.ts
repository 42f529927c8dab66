import type { ChatMessage, MessageReaction } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import type { MessageModel } from "../models/message-model.ts";
import type { MessageList } from "./message-list.ts";
import type { ReactionChange } from "./message-options.ts";

/** Shows what others answer to messages with an emoji. */
export class MessageReactions extends ClientAccess {
  constructor(private readonly messageList: MessageList) {
    super();
  }

  /** A page of messages is as good without its reactions, so that a failure is nobody's concern. */
  async getMessageReactions(options: {
    readonly messageList: readonly ChatMessage[];
  }): Promise<void> {
    const { length } = options.messageList;
    if (length === 0) return;

    try {
      const { data } = await this.ask("getMessageReactions", options);
      this.updateMessageReactionList("resultList" in data ? data.resultList : data);
      console.log(`QEPChatService.getMessageReactions messages:${length}`);
    } catch (error) {
      console.debug(`QEPChatService.getMessageReactions messages:${length} failed: ${error}`);
    }
  }

  updateMessageReactionList(changes: readonly ReactionChange[]): void {
    const changedModels: MessageModel[] = [];
    for (const { messageID, reactionList } of changes) {
      const model = this.store.getMessageModel(messageID);
      if (!model) continue;

      model.reactionList = mergeReactions(model.reactionList, reactionList);
      changedModels.push(model);
    }
    if (changedModels.length > 0) this.messageList.update(changedModels, "edit");
  }
}

/** Reactions keep their order; new ones come last. */
function mergeReactions(
  known: readonly MessageReaction[],
  changes: readonly MessageReaction[],
): MessageReaction[] {
  const reactions = new Map(known.map((reaction) => [reaction.reactionID, reaction]));
  for (const reaction of changes) reactions.set(reaction.reactionID, reaction);
  return [...reactions.values()];
}
