import type { Call } from "../call.ts";
import type { Conversation } from "../conversations/conversations.ts";
import type { MessageDeletion } from "./deleting.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/** Messages that are sent again because their answer was lost. */
export class RepeatedMessages {
  constructor(
    private readonly messages: StoredMessages,
    private readonly deletion: MessageDeletion,
  ) {}

  /** The first time counts. What another device has deleted since must not stay on the one that sends it again. */
  handle(message: StoredMessage, conversation: Conversation, call: Call): StoredMessage {
    const first = this.messages.findSame(message)!;
    const [newest] = this.messages.older(conversation, first.position + 1, 1).messages;
    if (newest?.position !== first.position) {
      const item = this.deletion.deletedPush(conversation, [first]);
      call.pushes.push({ userId: call.userId, item, onlyInstanceId: call.instanceId });
    }
    return first;
  }
}
