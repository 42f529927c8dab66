import { useStoreKey } from "#QEPKit";
import { onScopeDispose, watchEffect } from "vue";

import { settings } from "../settings.ts";

/** The service counts no more in each chat, so that larger sums would fall with the next log-in. */
const MOST_COUNTED = 99;

/** Tells of unread messages while another tab is in view. */
export function useUnreadTitle(): void {
  const unreadCount = useStoreKey("conversation", "totalUnreadCount");

  watchEffect(() => {
    const count = unreadCount.value > MOST_COUNTED ? `${MOST_COUNTED}+` : unreadCount.value;
    document.title = count ? `(${count}) ${settings.appName}` : settings.appName;
  });
  onScopeDispose(() => {
    document.title = settings.appName;
  });
}
