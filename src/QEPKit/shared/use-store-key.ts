import { QEPStore } from "#chat-engine";
import { getCurrentScope, onScopeDispose, shallowRef, triggerRef, type ShallowRef } from "vue";

type SubStore = Parameters<QEPStore["watch"]>[0];

/**
 * The current value of one key of the chat's state, for the life of the calling component.
 *
 * The store hands out the same records again after changing them, so every notice counts as a change,
 * and the records are never wrapped: `===` between them means what it says.
 */
export function useStoreKey<T>(subStore: SubStore, key: string): Readonly<ShallowRef<T>> {
  const store = QEPStore.getInstance();
  const value = shallowRef<unknown>();
  let isAnswered = false;

  const follow = (next: unknown): void => {
    isAnswered = true;
    if (Object.is(next, value.value)) triggerRef(value);
    else value.value = next;
  };
  store.watch(subStore, { [key]: follow });
  // Empty lists are not announced to a new watcher.
  if (!isAnswered) value.value = store.getData(subStore, key);

  if (getCurrentScope()) onScopeDispose(() => store.unwatch(subStore, { [key]: follow }));
  return value as Readonly<ShallowRef<T>>;
}
