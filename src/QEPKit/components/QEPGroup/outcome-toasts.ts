import type { TextIn } from "#texts";

import { showToast } from "../../common/toast/show-toast.ts";
import { ToastType } from "../../shared/constants.ts";
import { translate } from "../../shared/translate.ts";

type GroupText = TextIn<"QEPGroup">;

export function tellSuccess(text: GroupText): void {
  showToast({ message: translate(`QEPGroup.${text}`), type: ToastType.SUCCESS });
}

export function tellFailure(text: GroupText): void {
  showToast({ message: translate(`QEPGroup.${text}`), type: ToastType.ERROR });
}

/** An error of the messaging service says itself what is wrong. */
export function tellError(error: unknown): void {
  const message = String((error as Partial<Error> | undefined)?.message ?? error);
  showToast({ message, type: ToastType.ERROR });
}
