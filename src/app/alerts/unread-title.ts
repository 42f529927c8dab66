import { useStoreKey } from "#QEPKit";
import { onScopeDispose, watchEffect } from "vue";

import { callView } from "../calls/call-seat.ts";
import { translate } from "../languages/translate.ts";
import { settings } from "../settings.ts";

/** The service counts no more in each chat, so that larger sums would fall with the next log-in. */
const MOST_COUNTED = 99;

/** Tells of calls and unread messages while another tab is in view. */
export function useUnreadTitle(): void {
  const unreadCount = useStoreKey("conversation", "totalUnreadCount");

  watchEffect(() => {
    const count = unreadCount.value > MOST_COUNTED ? `${MOST_COUNTED}+` : unreadCount.value;
    const news = callView.isRinging ? `☎ ${translate("Home.来电")} ` : count && `(${count}) `;
    document.title = `${news || ""}${settings.appName}`;
  });
  onScopeDispose(() => {
    document.title = settings.appName;
  });
}
