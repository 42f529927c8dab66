import { QEPChatService, QEPStore } from "#chat-engine";

const WRITABLE = "input:not([type=file], [type=radio]), textarea, [contenteditable]";
/** What is written in a chat comes along, and words to search for are soon written again. */
const HARMLESS = "[contenteditable], [enterkeyhint=search]";
/** A pasted picture, which no draft brings back. */
const UNSENT_FILE = "[contenteditable] [data-file]";
/** Menus, pickers and dialogs, and what is offered for chosen messages. Panels beside a chat may stay open for days. */
const PASSING = "[role=menu], [role=toolbar], [role=dialog]:not([aria-modal=false])";

/** Where the user has last written something else. The focus may have left it since. */
let formField: HTMLElement | undefined;

globalThis.addEventListener?.(
  "input",
  ({ target }) => {
    if (target instanceof HTMLElement && !target.matches(HARMLESS)) formField = target;
  },
  true,
);

/**
 * Whether a reload would come in the middle of an upload, a word, a choice or a film. Whoever copies something from
 * another window still needs the open form.
 */
export function isUserBusy(): boolean {
  const chat = QEPChatService.getInstance();
  if (chat.isSending() || chat.wouldLoseMessages() || isChoosing() || isPlaying()) return true;
  if (document.querySelector(UNSENT_FILE)) return true;

  // One that is out of sight may stay so for days.
  if (formField?.getClientRects().length && hasText(formField)) return true;

  const field = document.activeElement;
  return hasText(field) && (document.hasFocus() || !field?.matches(HARMLESS));
}

/** The browser asks before somebody leaves an upload behind. */
export function askBeforeLoss(): void {
  window.addEventListener("beforeunload", (event) => {
    if (QEPChatService.getInstance().wouldLoseMessages()) event.preventDefault();
  });
}

function isChoosing(): boolean {
  const store = QEPStore.getInstance();
  return (
    Boolean(store.getData("custom", "isShowSelectFriendComponent")) ||
    Boolean(store.getData("group", "isShowCreateComponent")) ||
    [...document.querySelectorAll(PASSING)].some((element) => element.getClientRects().length > 0)
  );
}

function isPlaying(): boolean {
  return [...document.querySelectorAll<HTMLMediaElement>("audio, video")].some(
    ({ paused, error }) => !paused && !error,
  );
}

function hasText(element: Element | null): boolean {
  if (!element?.matches(WRITABLE)) return false;

  const { value, textContent } = element as HTMLInputElement;
  return Boolean(value ?? textContent);
}
