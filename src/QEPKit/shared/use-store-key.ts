import { getCurrentScope, onScopeDispose, shallowRef, triggerRef, type ShallowRef } from "vue";

import {
  QEPStore,
  type StoreKey,
  type StoreValue,
  type StoreWatchers,
  type SubStoreName,
} from "#chat-engine";

/**
 * The current value of one key of the chat's state, for the life of the calling component.
 *
 * The store hands out the same records again after changing them, so every notice counts as a change,
 * and the records are never wrapped: `===` between them means what it says.
 */
export function useStoreKey<Name extends SubStoreName, Key extends StoreKey<Name>>(
  subStore: Name,
  key: Key,
): Readonly<ShallowRef<StoreValue<Name, Key>>> {
  const store = QEPStore.getInstance();
  const value = shallowRef() as ShallowRef<StoreValue<Name, Key>>;
  let isAnswered = false;

  const follow = (next: StoreValue<Name, Key>): void => {
    isAnswered = true;
    if (Object.is(next, value.value)) triggerRef(value);
    else value.value = next;
  };
  const watchers = { [key]: follow } as unknown as StoreWatchers<Name>;
  store.watch(subStore, watchers);
  // Empty lists are not announced to a new watcher.
  if (!isAnswered) value.value = store.getData(subStore, key);

  if (getCurrentScope()) onScopeDispose(() => store.unwatch(subStore, watchers));
  return value;
}
