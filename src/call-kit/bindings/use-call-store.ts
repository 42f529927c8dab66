/*
 * Connects components to the call store: the chosen keys are copied into local reactive state, and
 * a watcher for each key keeps the copy up to date until the scope ends.
 */
import { pick } from "es-toolkit";
import { onScopeDispose, type Ref, shallowReactive, toRefs } from "vue";

import type { CallState, CallStoreKey } from "../store/call-state.ts";
import { CallStore, type CallWatchers } from "../store/call-store.ts";

type RefsOf<Key extends CallStoreKey> = { readonly [Name in Key]: Readonly<Ref<CallState[Name]>> };

/** Keys of the call store, followed for as long as the component is there. */
export function useCallStore<Key extends CallStoreKey>(...keys: Key[]): RefsOf<Key> {
  const store = CallStore.getInstance();
  // Only replacing a whole value is noticed; a change inside it triggers nothing.
  const state = shallowReactive<Partial<CallState>>(pick(store.getData("call"), keys));
  const watchers: CallWatchers = Object.fromEntries(
    keys.map((key) => [key, (value: CallState[Key]) => (state[key] = value)]),
  );
  store.watch("call", watchers);
  // Ties the watchers to the current scope, so this has to run during setup.
  onScopeDispose(() => store.unwatch("call", watchers));
  return toRefs(state) as RefsOf<Key>;
}
