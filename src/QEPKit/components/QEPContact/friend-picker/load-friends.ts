import { QEPFriendService, type StoreState } from "#chat-engine";

import { showToast } from "../../../common/toast/show-toast.ts";
import { getAppServices } from "../../../shared/app-services.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";

const READY_TIMEOUT_MS = 20_000;

type Friends = StoreState["friend"]["friendList"];

let loading: Promise<Friends | undefined> | undefined;

/**
 * The friends that a picker offers; nothing when they could not be loaded, which the user has been told.
 * Pickers that ask at the same time, one in each tab of the home screen, share the answer.
 */
export function loadFriends(): Promise<Friends | undefined> {
  return (loading ??= askForFriends().finally(() => (loading = undefined)));
}

async function askForFriends(): Promise<Friends | undefined> {
  try {
    await getAppServices().requireImReady(READY_TIMEOUT_MS);
    const { data } = await QEPFriendService.getInstance().getFriendList();
    return data;
  } catch (error) {
    console.warn("getFriendList error:", error);
    const message = translate("QEPContact.加载好友列表失败，请稍后重试");
    showToast({ message, type: ToastType.ERROR });
    return undefined;
  }
}
