import { shallowReactive } from "vue";

export interface BlinkingMessages {
  readonly messageIDs: ReadonlySet<string>;
  blink(messageID: string): void;
}

const BLINK_MS = 3000;

/** Shows the user for a moment which message they have jumped to. */
export function useBlinkingMessages(): BlinkingMessages {
  const messageIDs = shallowReactive(new Set<string>());

  function blink(messageID: string): void {
    if (messageIDs.has(messageID)) return;
    messageIDs.add(messageID);
    setTimeout(() => messageIDs.delete(messageID), BLINK_MS);
  }

  return { messageIDs, blink };
}
