import { isMobile, isPC } from "#common";
import { onBeforeUnmount, shallowRef, watch, type Ref } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";
import { moveBetweenMessages } from "./message-keys.ts";

interface ToolTarget {
  readonly messageID: string;
  readonly bubble: HTMLElement;
}

const LONG_PRESS_MS = 500;

/** Opens the menu of a message: with a right click, a long press, or the menu key. */
export function useMessageTool(isOffered: Readonly<Ref<boolean>>) {
  const target = shallowRef<ToolTarget>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOpenedByTouch = false;

  watch(useStoreKey("custom", "isShowMessagePopMenu"), (isShown) => {
    if (isShown === false) close();
  });
  watch(useStoreKey("conversation", "currentConversationID"), close);
  watch(isOffered, close);
  onBeforeUnmount(endTouch);

  function open(pressed: EventTarget | null): void {
    if (!isOffered.value || !(pressed instanceof Element)) return;
    const item = pressed.closest(".message-li");
    const bubble = item?.querySelector<HTMLElement>(".message-bubble .content");
    if (item && bubble) target.value = { messageID: item.id.slice("qep-".length), bubble };
  }

  function close(): void {
    target.value = undefined;
  }

  function handleContextMenu(event: Event): void {
    if (!isOffered.value || !(event.target as Element).closest(".message-li")) return;
    event.preventDefault();
    if (isPC) open(event.target);
  }

  function handleKey(event: KeyboardEvent): void {
    const isMessage = (event.target as Element).matches(".message-li");
    if (event.key === "Enter" && isMessage) open(event.target);
    else moveBetweenMessages(event);
  }

  function handleTouchStart({ target: pressed, touches }: TouchEvent): void {
    endTouch();
    isOpenedByTouch = false;
    if (!isMobile || touches.length > 1) return;
    timer = setTimeout(() => {
      open(pressed);
      isOpenedByTouch = target.value !== undefined;
    }, LONG_PRESS_MS);
  }

  /** What lies under the finger must not take its release for a press. */
  function handleTouchEnd(event: TouchEvent): void {
    endTouch();
    if (isOpenedByTouch && event.cancelable) event.preventDefault();
  }

  function endTouch(): void {
    clearTimeout(timer);
  }

  return {
    target,
    close,
    handleContextMenu,
    handleKey,
    handleTouchStart,
    handleTouchEnd,
    endTouch,
  };
}
