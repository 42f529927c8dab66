import { QEPStore } from "#chat-engine";

const WRITABLE = "input, textarea, [contenteditable]";

/**
 * Whether a reload would come in the middle of a word or a choice. Whoever looks at another window is not disturbed:
 * what was written comes along.
 */
export function isUserBusy(): boolean {
  if (!document.hasFocus()) return false;

  const store = QEPStore.getInstance();
  return (
    Boolean(store.getData("custom", "isShowSelectFriendComponent")) ||
    Boolean(store.getData("group", "isShowCreateComponent")) ||
    hasText(document.activeElement)
  );
}

function hasText(element: Element | null): boolean {
  if (!element?.matches(WRITABLE)) return false;

  const { value, textContent } = element as HTMLInputElement;
  return Boolean(value ?? textContent);
}
