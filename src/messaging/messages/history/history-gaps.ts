import { LatestCall } from "#common";

import type { ConversationItem } from "../../conversations/chat-conversation.ts";
import { isNetworkFailure } from "../../core/errors/interruptions.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";

const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;

interface Gap {
  /** The newest message in front of it: its sequence in a group, else its time. */
  readonly mark: number;
  /** The conversation as the service has listed it since. */
  readonly listed?: ConversationItem;
}

type Fill = (gap: Required<Gap>) => Promise<void>;

/** Where interruptions have left gaps in the messages that are held here. Each stays until it is filled. */
export class HistoryGaps {
  private readonly gaps = new Map<string, Gap>();
  private readonly interruptions = new LatestCall();

  constructor(
    private readonly core: PluginCore,
    private readonly getNewestMark: (conversationID: string) => number | undefined,
  ) {}

  has(conversationID: string): boolean {
    return this.gaps.has(conversationID);
  }

  /** One that is still open when the next interruption comes begins where it began. */
  handleInterruption(conversationIDs: Iterable<string>): void {
    this.interruptions.cancel();
    for (const conversationID of conversationIDs) {
      const mark = this.getNewestMark(conversationID);
      if (mark !== undefined && !this.has(conversationID)) this.gaps.set(conversationID, { mark });
    }
  }

  /** Fills each on its own: one that fails is tried again by itself. Answers whether none did. */
  async fill(conversations: readonly ConversationItem[], fill: Fill): Promise<boolean> {
    for (const listed of conversations) {
      const { conversationID = "", lastMessage } = listed;
      const mark = this.gaps.get(conversationID)?.mark ?? this.getNewestMark(conversationID);
      if (mark === undefined || !lastMessage) this.gaps.delete(conversationID);
      else this.gaps.set(conversationID, { mark, listed });
    }

    const isUninterrupted = this.interruptions.join();
    const fillings: Promise<boolean>[] = [];
    for (const [conversationID, { mark, listed }] of this.gaps) {
      if (listed) fillings.push(this.fillOne({ mark, listed }, fill, isUninterrupted));
      // Otherwise nothing has happened there.
      else this.gaps.delete(conversationID);
    }
    return (await Promise.all(fillings)).every(Boolean);
  }

  reset(): void {
    this.interruptions.cancel();
    this.gaps.clear();
  }

  private async fillOne(
    gap: Required<Gap>,
    fill: Fill,
    isUninterrupted: () => boolean,
    pauseMs = FIRST_PAUSE_MS,
  ): Promise<boolean> {
    const { conversationID = "" } = gap.listed;
    try {
      await fill(gap);
      if (isUninterrupted()) this.gaps.delete(conversationID);
      return true;
    } catch (error) {
      const text = `Recovery failed for conversation:${conversationID} error: ${safeStringify(error)}`;
      this.core.ssoLog.error("recoverHistory", text);
      // What the service refuses again and again waits for the next interruption.
      if (pauseMs < LONGEST_PAUSE_MS || isNetworkFailure(error)) {
        this.core.taskScheduler.addOnceTask({
          id: `history-gap-${conversationID}`,
          intervalMs: pauseMs,
          callback: () => {
            const nextPauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
            if (isUninterrupted()) void this.fillOne(gap, fill, isUninterrupted, nextPauseMs);
          },
        });
      }
      return false;
    }
  }
}
