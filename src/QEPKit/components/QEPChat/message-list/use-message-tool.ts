/*
 * Tracks the one message whose menu is open, as its ID together with its bubble element. Right
 * click, long press and Enter all end in `open`, which looks for the enclosing list item. The
 * target is cleared by `close` when the conversation changes, when `isOffered` changes, or when
 * the store says the menu is no longer shown.
 */
import { isPC } from "#common";
import { onMounted, shallowRef, watch, type Ref } from "vue";

import { addLongPressEventListener, MENU_PRESS_MS } from "../../../page/long-press.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";
import { moveBetweenMessages } from "./message-keys.ts";

interface ToolTarget {
  readonly messageID: string;
  readonly bubble: HTMLElement;
}

/** Opens the menu of a message: with a right click, a long press, or the menu key. */
export function useMessageTool(
  list: Readonly<Ref<HTMLElement | null>>,
  isOffered: Readonly<Ref<boolean>>,
) {
  const target = shallowRef<ToolTarget>();

  watch(useStoreKey("custom", "isShowMessagePopMenu"), (isShown) => {
    // Other values than an explicit false leave the target as it is.
    if (isShown === false) close();
  });
  watch(useStoreKey("conversation", "currentConversationID"), close);
  watch(isOffered, close);
  onMounted(() => {
    addLongPressEventListener({
      element: list.value!,
      onLongPress: (_event, pressed) => open(pressed),
      options: { duration: MENU_PRESS_MS, eventDelegation: { subSelector: ".message-li" } },
    });
  });

  /** Answers whether there is one. */
  function open(pressed: EventTarget | null): boolean {
    if (!isOffered.value || !(pressed instanceof Element)) return false;
    const item = pressed.closest(".message-li");
    const bubble = item?.querySelector<HTMLElement>(".message-bubble .content");
    if (!item || !bubble) return false;

    // An item with the id "qep-abc" stands for the message "abc".
    target.value = { messageID: item.id.slice("qep-".length), bubble };
    return true;
  }

  function close(): void {
    target.value = undefined;
  }

  function handleContextMenu(event: Event): void {
    if (!isOffered.value || !(event.target as Element).closest(".message-li")) return;
    event.preventDefault();
    // Off the PC only the browser's own menu is held back here; opening is left to the long press.
    if (isPC) open(event.target);
  }

  function handleKey(event: KeyboardEvent): void {
    // `matches`, not `closest`: Enter on a control inside a message must not open the menu.
    const isMessage = (event.target as Element).matches(".message-li");
    if (event.key === "Enter" && isMessage) open(event.target);
    else moveBetweenMessages(event);
  }

  return { target, close, handleContextMenu, handleKey };
}
