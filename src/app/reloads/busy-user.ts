import { QEPChatService, QEPStore } from "#chat-engine";

const WRITABLE = "input, textarea, [contenteditable]";

/**
 * Whether a reload would come in the middle of an upload, a word or a choice. Whoever looks at another window is not
 * disturbed: what was written comes along.
 */
export function isUserBusy(): boolean {
  const chat = QEPChatService.getInstance();
  if (chat.isSending() || chat.wouldLoseMessages()) return true;
  if (!document.hasFocus()) return false;

  const store = QEPStore.getInstance();
  return (
    Boolean(store.getData("custom", "isShowSelectFriendComponent")) ||
    Boolean(store.getData("group", "isShowCreateComponent")) ||
    hasText(document.activeElement)
  );
}

/** The browser asks before somebody leaves an upload behind. */
export function askBeforeLoss(): void {
  window.addEventListener("beforeunload", (event) => {
    if (QEPChatService.getInstance().wouldLoseMessages()) event.preventDefault();
  });
}

function hasText(element: Element | null): boolean {
  if (!element?.matches(WRITABLE)) return false;

  const { value, textContent } = element as HTMLInputElement;
  return Boolean(value ?? textContent);
}
