import { ChatCore } from "../../core/client-hub.ts";
import type { NewC2cMessagePush } from "../../protocol/index.ts";
import { createC2cMessage } from "./received-message.ts";

const TASK_ID = "waitingPushes";
const LONGEST_WAIT_MS = 3_000;

/**
 * After a lost connection new messages come before the missed ones can be fetched. Those of chats that are
 * held here wait for them, so that the application hears everything in its order.
 */
export class WaitingPushes {
  private items: NewC2cMessagePush[] | undefined;

  constructor(private readonly handle: (item: NewC2cMessagePush) => void) {}

  /** From now on pushes wait. */
  start(): void {
    this.items ??= [];
  }

  /** Answers whether the push waits. */
  take(item: NewC2cMessagePush): boolean {
    if (!this.items || !isOfHeldChat(item)) return false;

    if (this.items.length === 0) {
      ChatCore.taskScheduler.addOnceTask({
        id: TASK_ID,
        intervalMs: LONGEST_WAIT_MS,
        callback: this.release,
        context: this,
      });
    }
    this.items.push(item);
    return true;
  }

  release(): void {
    const items = this.drop();
    for (const item of items) this.handle(item);
  }

  drop(): readonly NewC2cMessagePush[] {
    const { items = [] } = this;
    this.items = undefined;
    ChatCore.taskScheduler.removeTask(TASK_ID);
    return items;
  }
}

function isOfHeldChat({ C2cMsgArray: records }: NewC2cMessagePush): boolean {
  try {
    const { conversationID } = createC2cMessage(records[0]);
    return ChatCore.message.messageHistory.isNewestPageHeld(conversationID ?? "");
  } catch {
    // Whoever handles the push finds out what is wrong with it.
    return false;
  }
}
