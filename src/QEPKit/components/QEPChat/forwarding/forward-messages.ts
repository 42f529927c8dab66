/*
 * Forwards to all conversations at the same time, waits until each sending has succeeded or
 * failed, and then shows at most one toast. Failures end here: the caller's promise does not tell
 * of them.
 */
import {
  QEPChatEngine,
  QEPChatService,
  type ConversationModel,
  type MessageModel,
  type ServiceErrorCode,
} from "#chat-engine";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { failureText } from "../../../shared/failure-texts.ts";
import { translate } from "../../../shared/translate.ts";
import { OfflinePushInfoManager } from "../sending/offline-push-info.ts";
import { shouldRequestReadReceipt } from "../sending/should-request-read-receipt.ts";

/**
 * The engine's code is imported as a type only, so the number is written out, and `satisfies`
 * stops the build if the two differ.
 */
const SENSITIVE_WORDS = 80001 satisfies typeof ServiceErrorCode.RISKY_CONTENT;
const { MSG_MERGER } = QEPChatEngine.getInstance().TYPES;

/** Sends messages to each conversation, as one card or one by one. However many of these fail, it is told once. */
export async function forwardMessages(
  messages: readonly MessageModel[],
  conversations: readonly ConversationModel[],
  needMerge: boolean,
): Promise<void> {
  const answers = await Promise.allSettled(
    conversations.map((conversation) =>
      QEPChatService.getInstance().sendForwardMessage([conversation], messages, {
        needMerge,
        offlinePushInfo: OfflinePushInfoManager.getInstance().create({
          conversation,
          messageType: MSG_MERGER,
        }),
        params: { needReadReceipt: shouldRequestReadReceipt() },
      }),
    ),
  );
  // The first by the order of the conversations, not by time: if the second and third of three
  // fail, the second gives the reason.
  const failed = answers.find((answer) => answer.status === "rejected");
  if (failed) showToast({ message: reasonOf(failed.reason), type: ToastType.ERROR });
}

/**
 * Risky content has a text of its own; for other codes the general "sending failed" text goes
 * along as the fallback.
 */
function reasonOf(failure: { readonly code?: number }): string {
  return failure.code === SENSITIVE_WORDS
    ? translate("QEPChat.内容包含敏感词汇")
    : failureText(failure, translate("QEPChat.发送失败"));
}
