import { QEPStore, type JumpTarget } from "#chat-engine";

import { isFarFromEnd } from "./scroll-position.ts";

/** The message in the middle of the view, for users who have gone back by more than a screen. */
export function findReadingPlace(): JumpTarget | undefined {
  const store = QEPStore.getInstance();
  const list = document.querySelector(".qep-message-list");
  if (!list?.clientHeight) return undefined;

  if (!isFarFromEnd(list) && !store.getData("chat", "hasNewer")) return undefined;

  const { top, bottom } = list.getBoundingClientRect();
  const middle = (top + bottom) / 2;
  const shown = [...list.querySelectorAll(".message-li")].find(
    (message) => message.getBoundingClientRect().bottom >= middle,
  );
  const message = shown && store.getMessageModel(shown.id.replace("qep-", ""))?.getMessage();
  if (!message) return undefined;

  const { ID, conversationID, sequence, time } = message;
  return { ID, conversationID, sequence, time };
}
