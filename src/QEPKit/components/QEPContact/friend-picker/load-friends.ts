import { QEPFriendService } from "#chat-engine";

import { showToast } from "../../../common/toast/show-toast.ts";
import type { TransferCandidate } from "../../../common/transfer-candidate.ts";
import { getAppServices } from "../../../shared/app-services.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";

const READY_TIMEOUT_MS = 20_000;

let loading: Promise<readonly TransferCandidate[] | undefined> | undefined;

/**
 * The friends that a picker offers; nothing when they could not be loaded, which the user has been told.
 * Pickers that ask at the same time, one in each tab of the home screen, share the answer.
 */
export function loadFriends(): Promise<readonly TransferCandidate[] | undefined> {
  return (loading ??= askForFriends().finally(() => (loading = undefined)));
}

async function askForFriends(): Promise<readonly TransferCandidate[] | undefined> {
  try {
    await getAppServices().requireImReady(READY_TIMEOUT_MS);
    const { data } = await QEPFriendService.getInstance().getFriendList();
    return data.map(({ profile }) => profile);
  } catch (error) {
    console.warn("getFriendList error:", error);
    const message = translate("QEPContact.加载好友列表失败，请稍后重试");
    showToast({ message, type: ToastType.ERROR });
    return undefined;
  }
}
