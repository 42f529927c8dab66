import { QEPStore } from "#chat-engine";

/** Resolves when the open chat shows its messages and the page has nothing more urgent to do. */
export async function chatIsReadable(): Promise<void> {
  await firstPageIsThere();
  await new Promise<void>((resolve) => {
    if ("requestIdleCallback" in window) requestIdleCallback(() => resolve());
    else setTimeout(resolve);
  });
}

async function firstPageIsThere(): Promise<void> {
  const store = QEPStore.getInstance();
  await new Promise<void>((resolve) => {
    const watchers = {
      // Empty lists are not announced.
      messageList: () => finish(),
      isCompleted: (isCompleted: boolean) => isCompleted && finish(),
    };
    const finish = () => {
      // The store may answer before it has taken on the next watcher.
      queueMicrotask(() => store.unwatch("chat", watchers));
      resolve();
    };
    store.watch("chat", watchers);
  });
}
