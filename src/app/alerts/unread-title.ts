import { useStoreKey } from "#QEPKit";
import { onScopeDispose, watchEffect } from "vue";

import { settings } from "../settings.ts";

/** Tells of unread messages while another tab is in view. */
export function useUnreadTitle(): void {
  const unreadCount = useStoreKey("conversation", "totalUnreadCount");

  watchEffect(() => {
    const count = unreadCount.value > 0 ? `(${unreadCount.value}) ` : "";
    document.title = count + settings.appName;
  });
  onScopeDispose(() => {
    document.title = settings.appName;
  });
}
