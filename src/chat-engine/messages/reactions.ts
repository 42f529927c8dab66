import type { ChatMessage, MessageReaction } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import type { MessageModel } from "../models/message-model.ts";
import type { MessageList } from "./message-list.ts";
import type { ReactionChange } from "./message-options.ts";

/** Reactions to so many messages are kept that have not come yet. */
const MAX_EARLY_REACTIONS = 100;

/** Shows what others answer to messages with an emoji. */
export class MessageReactions extends ClientAccess {
  /** After an interruption the news of a reaction comes before the message, which is fetched. */
  private readonly early = new Map<string, readonly MessageReaction[]>();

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
      const { data } = await this.untilAnswered(() => this.ask("getMessageReactions", options));
      this.updateMessageReactionList("resultList" in data ? data.resultList : data);
      console.log(`QEPChatService.getMessageReactions messages:${length}`);
    } catch (error) {
      console.debug(`QEPChatService.getMessageReactions messages:${length} failed: ${error}`);
    }
  }

  forgetUser(): void {
    this.early.clear();
  }

  handleReceived(messages: readonly ChatMessage[]): void {
    const changes = messages.flatMap(({ ID: messageID }) => {
      const reactionList = this.early.get(messageID);
      return reactionList && this.early.delete(messageID) ? [{ messageID, reactionList }] : [];
    });
    this.updateMessageReactionList(changes);
  }

  updateMessageReactionList(changes: readonly ReactionChange[]): void {
    const changedModels: MessageModel[] = [];
    for (const { messageID, reactionList } of changes) {
      const model = this.store.getMessageModel(messageID);
      if (!model) {
        this.keepEarly(messageID, reactionList);
        continue;
      }

      model.reactionList = mergeReactions(model.reactionList, reactionList);
      changedModels.push(model);
    }
    if (changedModels.length > 0) this.messageList.update(changedModels, "edit");
  }

  private keepEarly(messageID: string, reactionList: readonly MessageReaction[]): void {
    const known = this.early.get(messageID) ?? [];
    this.early.delete(messageID);
    this.early.set(messageID, mergeReactions(known, reactionList));
    const [oldestID] = this.early.keys();
    if (this.early.size > MAX_EARLY_REACTIONS) this.early.delete(oldestID);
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
