import { ChatCore } from "../../core/client-hub.ts";
import type { ChatMessage } from "../chat-message.ts";
import { emitMessages, emitReceived } from "./received-news.ts";

const TASK_ID = "waitingMessages";
const LONGEST_WAIT_MS = 3_000;

/**
 * After a lost connection new messages come before the missed ones can be fetched. They are taken in at once, but
 * the application hears of them behind the missed ones.
 */
export class WaitingMessages {
  private messages: ChatMessage[] | undefined;

  /** From now on new messages wait. */
  start(): void {
    this.messages ??= [];
  }

  /** Tells the application of new messages, now or later. */
  tell(messages: readonly ChatMessage[] = []): void {
    if (!this.messages) {
      emitMessages(messages);
      return;
    }

    if (this.messages.length === 0) {
      ChatCore.taskScheduler.addOnceTask({
        id: TASK_ID,
        intervalMs: LONGEST_WAIT_MS,
        callback: this.release,
        context: this,
      });
    }
    this.messages.push(...messages);
  }

  release(missed: readonly ChatMessage[] = []): void {
    emitReceived([...missed, ...this.drop()]);
  }

  drop(): readonly ChatMessage[] {
    const { messages = [] } = this;
    this.messages = undefined;
    ChatCore.taskScheduler.removeTask(TASK_ID);
    return messages;
  }
}
