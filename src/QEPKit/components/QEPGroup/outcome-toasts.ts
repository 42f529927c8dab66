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
