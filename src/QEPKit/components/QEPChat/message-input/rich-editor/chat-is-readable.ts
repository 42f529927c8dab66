import { effectScope, watchEffect } from "vue";

import { useStoreKey } from "../../../../shared/use-store-key.ts";

/** Resolves when the open chat shows its messages and the page has nothing more urgent to do. */
export async function chatIsReadable(): Promise<void> {
  await firstPageIsThere();
  await new Promise<void>((resolve) => {
    if ("requestIdleCallback" in window) requestIdleCallback(() => resolve());
    else setTimeout(resolve);
  });
}

async function firstPageIsThere(): Promise<void> {
  const scope = effectScope(true);
  await new Promise<void>((resolve) => {
    scope.run(() => {
      const messages = useStoreKey("chat", "messageList");
      const isCompleted = useStoreKey("chat", "isCompleted");
      watchEffect(() => {
        if (messages.value.length > 0 || isCompleted.value) resolve();
      });
    });
  });
  scope.stop();
}
