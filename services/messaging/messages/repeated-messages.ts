import type { Call } from "../call.ts";
import type { Conversation, Conversations } from "../conversations/conversations.ts";
import type { MessageDeletion } from "./deleting.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

type SentMessage = Pick<StoredMessage, "clientTime" | "random"> &
  Pick<Conversation, "kind" | "target" | "chat">;

/** Messages that are sent again because their answer was lost. */
export class RepeatedMessages {
  constructor(
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
    private readonly deletion: MessageDeletion,
  ) {}

  /**
   * The message as it came the first time, which counts even if the sender may no longer write. What another device has
   * deleted since must not stay on the one that sends it again.
   */
  find({ kind, target, ...message }: SentMessage, call: Call): StoredMessage | undefined {
    const first = this.messages.findSame({ ...message, sender: call.userId });
    const conversation = first && this.conversations.find(call.userId, kind, target);
    if (!conversation) return first;

    const [newest] = this.messages.older(conversation, first.position + 1, 1).messages;
    if (newest?.position !== first.position) {
      const item = this.deletion.deletedPush(conversation, [first]);
      call.pushes.push({ userId: call.userId, item, onlyInstanceId: call.instanceId });
    }
    return first;
  }
}
