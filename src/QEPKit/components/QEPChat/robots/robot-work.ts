import { QEPStore, readRobotAnswer, type MessageModel } from "#chat-engine";
import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";
import { aiRobotManager } from "./ai-robot-manager.ts";

/** A robot that has not begun to answer by then will hardly do so. */
const THINKING_LIMIT_MS = 30_000;

/** What the robot had done when the user lost patience. It counts as idle until it says more. */
const givenUp = shallowRef("");

/** Whether the open chat is held with a robot, and that is thinking or answering. */
export function useRobotWork() {
  const conversationID = useStoreKey("conversation", "currentConversationID");
  const messageList = useStoreKey("chat", "messageList");
  const now = ref(Date.now());
  let timer: ReturnType<typeof setTimeout> | undefined;

  const newest = () =>
    aiRobotManager.isRobot(conversationID.value ?? "")
      ? messageList.value.findLast((message) => !message.isDeleted && !isBreak(message))
      : undefined;
  const work = computed(() => {
    const message = newest();
    if (!message || describe(message) === givenUp.value) return "none";
    if (message.flow === "out") {
      return now.value - message.time * 1000 <= THINKING_LIMIT_MS ? "thinking" : "none";
    }
    return readRobotAnswer(message)?.isFinished === false ? "answering" : "none";
  });

  watch(
    messageList,
    () => {
      now.value = Date.now();
      clearTimeout(timer);
      if (work.value !== "thinking") return;
      timer = setTimeout(() => (now.value = Date.now()), THINKING_LIMIT_MS + 1000);
    },
    { immediate: true },
  );
  onScopeDispose(() => clearTimeout(timer));

  return {
    isThinking: computed(() => work.value === "thinking"),
    isBusy: computed(() => work.value !== "none"),
    stop: stopRobot,
  };
}

/** Asks the robot of the open chat to end its answer, and lets the user go on whatever it does. */
export function stopRobot(): void {
  const message = QEPStore.getInstance()
    .getData("chat", "messageList")
    .findLast((other) => !other.isDeleted && !isBreak(other));
  if (!message) return;

  givenUp.value = describe(message);
  if (readRobotAnswer(message)?.isFinished === false) void aiRobotManager.sendBreakMessage(message);
}

function isBreak(message: MessageModel): boolean {
  return readRobotAnswer(message)?.isBreak ?? false;
}

function describe(message: MessageModel): string {
  return `${message.ID} ${readRobotAnswer(message)?.text ?? ""}`;
}
