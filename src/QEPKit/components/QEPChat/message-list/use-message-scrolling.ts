import { QEPConversationService, QEPStore, type MessageModel } from "#chat-engine";
import { nextTick, onBeforeUnmount, onMounted, shallowRef, watch, type Ref } from "vue";

import { partsLoaded } from "../../../shared/load-when-shown.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";
import { NewestMessage, PendingJump } from "./following.ts";
import { ScrollPosition } from "./scroll-position.ts";
import { ShownMessages, type MessageBlock } from "./shown-messages.ts";

/** Nobody has scrolled on so soon after asking for older messages. */
const SCROLL_PAUSE_MS = 300;

interface ScrollingOptions {
  /** What scrolls, and what grows inside it. */
  readonly list: Readonly<Ref<HTMLElement | null>>;
  readonly content: Readonly<Ref<HTMLElement | null>>;
  readonly isReadingOlder: () => boolean;
  /** The user chooses messages to forward. */
  readonly isChoosing: () => boolean;
  readonly handleMove: () => void;
  readonly blink: (messageID: string) => void;
}

/** The open conversation's messages, and where in them the view stands. */
export function useMessageScrolling({
  list,
  content,
  isReadingOlder,
  isChoosing,
  handleMove,
  blink,
}: ScrollingOptions) {
  const messageList = useStoreKey("chat", "messageList");
  const messageSource = useStoreKey("chat", "messageSource");
  const hasNewer = useStoreKey("chat", "hasNewer");
  const conversationID = useStoreKey("conversation", "currentConversationID");

  const blocks = shallowRef<readonly MessageBlock[]>([]);
  const shownMessages = new ShownMessages();
  const newestMessage = new NewestMessage();
  const jump = new PendingJump();
  let position: ScrollPosition | undefined;

  /** The list ended before the newest message. What it gets then is no news. */
  let wasIncomplete = false;

  onMounted(() => {
    if (!list.value || !content.value) return;
    const service = QEPConversationService.getInstance();
    position = new ScrollPosition(list.value, content.value, {
      isEndMissing: () => hasNewer.value,
      handleEndInView: (isInView) => service.handleEndInView(isInView),
      handleMove,
    });
    position.followEnd(true);
  });
  onBeforeUnmount(() => position?.stop());

  // Several updates can come before the next drawing; the last one counts for the view, each for the jump.
  watch(messageList, handleMessages, { immediate: true, flush: "sync" });
  watch(messageSource, (target) => showTarget(jump.aimAt(target, messageList.value)), {
    immediate: true,
    flush: "sync",
  });
  watch(conversationID, () => jump.aimAt(undefined), { flush: "sync" });
  watch(blocks, (next, previous) => {
    const isPutInFront = previous.length > 0 && next.at(0)?.key !== previous[0].key;
    if (isPutInFront && position) void keepInPlace(position.holdView());
  });

  watch(hasNewer, () => position?.judge(), { flush: "post" });
  watch(isChoosing, async (isNowChoosing) => {
    if (isNowChoosing) {
      position?.hold("choice");
    } else {
      // The messages get their former place first.
      await nextTick();
      position?.release("choice");
    }
  });

  /** The first pictures grow once more, when the code that draws them has come. */
  async function keepInPlace(hold: () => void): Promise<void> {
    await nextTick();
    hold();
    const start = performance.now();
    await partsLoaded();
    requestAnimationFrame((now) => {
      if (now - start < SCROLL_PAUSE_MS) hold();
    });
  }

  function handleMessages(messages: readonly MessageModel[]): void {
    const isOpening = blocks.value.length === 0;
    blocks.value = shownMessages.update(messages, QEPStore.getInstance().takeChangedMessages());
    const newest = blocks.value.at(-1)?.messages.at(-1)?.model;
    const isNewest = newestMessage.handleUpdate(newest, isReadingOlder());
    const isNews = isNewest && !wasIncomplete && !hasNewer.value;
    wasIncomplete = hasNewer.value;

    const target = jump.handleUpdate(messages);
    if (target) void showTarget(target);
    else if (isNews && !jump.isPending) position?.followEnd(isOpening || newest?.flow === "out");
  }

  async function showTarget(target: MessageModel | undefined): Promise<void> {
    if (!target) return;
    await nextTick();
    position?.showMessage(target.ID);
    blink(target.ID);
  }

  return {
    blocks,
    goToEnd: () => position?.goToEnd(),
    handlePanel: (place?: () => void) => position?.handlePanel(place),
  };
}
