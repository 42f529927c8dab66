import { showToast } from "../../common/toast/show-toast.ts";
import { ToastType } from "../../shared/constants.ts";
import { translate } from "../../shared/translate.ts";

/** Takes a key of the "QEPGroup" namespace. */
export function tellSuccess(text: string): void {
  showToast({ message: translate(`QEPGroup.${text}`), type: ToastType.SUCCESS });
}

/** Takes a key of the "QEPGroup" namespace, or an error of the messaging service, which says itself what is wrong. */
export function tellFailure(reason: unknown): void {
  const message =
    typeof reason === "string"
      ? translate(`QEPGroup.${reason}`)
      : String((reason as Partial<Error> | undefined)?.message ?? reason);
  showToast({ message, type: ToastType.ERROR });
}
