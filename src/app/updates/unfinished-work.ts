import { QEPStore } from "#chat-engine";

const WRITABLE = "input, textarea, [contenteditable]";

/** Whether a reload would throw away what the user is choosing or has written and not sent. */
export function hasUnfinishedWork(): boolean {
  const store = QEPStore.getInstance();
  return (
    Boolean(store.getData("custom", "isShowSelectFriendComponent")) ||
    Boolean(store.getData("group", "isShowCreateComponent")) ||
    [...document.querySelectorAll<HTMLInputElement>(WRITABLE)].some(hasText)
  );
}

function hasText({ value, textContent }: HTMLInputElement): boolean {
  return Boolean(value ?? textContent);
}
