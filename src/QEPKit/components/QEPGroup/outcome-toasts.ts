import type { TextIn } from "#texts";

import { showToast } from "../../common/toast/show-toast.ts";
import { candidateName, type TransferCandidate } from "../../common/transfer-candidate.ts";
import { ToastType } from "../../shared/constants.ts";
import { translate } from "../../shared/translate.ts";

type GroupText = TextIn<"QEPGroup">;

/** Long enough to read some names. */
const NAMES_MS = 6_000;
const MOST_NAMES = 5;

export function tellSuccess(text: GroupText): void {
  showToast({ message: translate(`QEPGroup.${text}`), type: ToastType.SUCCESS });
}

export function tellFailure(text: GroupText): void {
  showToast({ message: translate(`QEPGroup.${text}`), type: ToastType.ERROR });
}

/** Some people don't come into a group: they are in too many, or don't want it from this user. */
export function tellLeftOut(people: readonly TransferCandidate[]): void {
  if (people.length === 0) return;

  const names = people.slice(0, MOST_NAMES).map(candidateName).join(", ");
  const rest = people.length > MOST_NAMES ? " …" : "";
  const message = `${translate("QEPGroup.无法加入群聊：")}${names}${rest}`;
  showToast({ message, type: ToastType.ERROR, duration: NAMES_MS });
}
