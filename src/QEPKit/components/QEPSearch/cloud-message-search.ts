/*
 * Passes a search for messages to the chat service and turns a failure into a toast and null, so
 * callers check for null and need no catch of their own.
 */
import { QEPChatService, type QEPSearch, type SearchParams } from "#chat-engine";

import { showToast } from "../../common/toast/show-toast.ts";
import { ToastType } from "../../shared/constants.ts";
import { failureText } from "../../shared/failure-texts.ts";
import { translate } from "../../shared/translate.ts";

type Answer = Awaited<ReturnType<QEPSearch["searchCloudMessages"]>>;

const FAILURE_TOAST_MS = 3_000;

/** Answers null for a search that failed, after telling the user. */
export async function cloudMessageSearch(request: SearchParams): Promise<Answer | null> {
  try {
    // The await has to stay inside the try: a promise returned directly would reject past the
    // catch.
    return (await QEPChatService.getInstance().searchCloudMessages(request)) as Answer;
  } catch (error) {
    showToast({
      message: translate("QEPSearch.消息云端搜索失败：") + failureText(error),
      type: ToastType.ERROR,
      duration: FAILURE_TOAST_MS,
    });
    return null;
  }
}
