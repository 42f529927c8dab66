/*
 * Closes the message menu through the core's service call, and adds or removes the user's own
 * reaction to a message. `toggleReaction` decides by the message's present `reactionList` and
 * resolves even when the service fails: a reached limit is told in a toast, other failures go to
 * the console.
 */
import {
  KitConstants,
  QEPChatService,
  QEPCore,
  type MessageModel,
  type ServiceErrorCode,
} from "#chat-engine";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";

const { NAME, METHOD } = KitConstants.QEPChat.SERVICE;
const TOO_MANY_REACTIONS = 23005 satisfies typeof ServiceErrorCode.REACTION_LIMIT;
const TOAST_MS = 3000;

export function closeMessageMenu(): void {
  const method = METHOD.CLOSE_MESSAGE_POP_MENU;
  QEPCore.getInstance().callService({ serviceName: NAME, method, params: {} });
}

/** Answers a message with an emoji, or takes that answer back. */
export async function toggleReaction(message: MessageModel, reactionID: string): Promise<void> {
  // It isn't enough that the reaction is in the list: one that only others have given is added,
  // not removed.
  const isGiven = message.reactionList.some(
    (reaction) => reaction.reactionID === reactionID && reaction.reactedByMyself,
  );
  const chat = QEPChatService.getInstance();
  try {
    await (isGiven
      ? chat.removeMessageReaction(message, reactionID)
      : chat.addMessageReaction(message, reactionID));
  } catch (error) {
    // The limit is the one failure that the user gets to see.
    if ((error as { code?: unknown } | null)?.code === TOO_MANY_REACTIONS) {
      const text = translate("QEPChat.已达到表情回应上限数量");
      showToast({ message: text, type: ToastType.ERROR, duration: TOAST_MS });
      return;
    }
    console.warn(`The reaction to message ${message.ID} could not be changed.`, error);
  }
}
