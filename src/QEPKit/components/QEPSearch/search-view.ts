/*
 * Carries the choices of the global search and of the search in a conversation through shared
 * store keys. Setters write a value together with the search it is meant for; the composables
 * watch the same key and take over only what bears their own searchType. Each composable keeps its
 * own copy, so a later write for the other search does not disturb it.
 */
import {
  QEPStore,
  type SearchTimeEntry,
  type SearchType,
  type SearchTypeEntry,
  type StoreKey,
  type StoreValue,
} from "#chat-engine";
import { shallowRef, watch, type ShallowRef } from "vue";

import { useStoreKey } from "../../shared/use-store-key.ts";

/** What the pieces of the two searches tell each other, through the store. */
export const searchView = {
  setText: (value: string, searchType: SearchType) =>
    write("currentSearchInputValue", { value, searchType }),
  setTypedText: (value: string, searchType: SearchType) =>
    write("currentSearchTypedText", { value, searchType }),
  setMessageType: (value: SearchTypeEntry, searchType: SearchType) =>
    write("currentSearchMessageType", { value, searchType }),
  setTime: (value: SearchTimeEntry, searchType: SearchType) =>
    write("currentSearchMessageTime", { value, searchType }),
  setSearching: (isSearching: boolean, searchType: SearchType) =>
    write("currentSearchingStatus", { isSearching, searchType }),
  // This flag carries no searchType, as it concerns the search in a conversation alone.
  showInConversation: (isShown: boolean) => write("isShowInConversationSearch", isShown),

  /** Whoever comes next begins without words, and with whatever kind and time. */
  reset: () =>
    QEPStore.getInstance().reset("search", [
      "currentSearchInputValue",
      "currentSearchTypedText",
      "currentSearchMessageType",
      "currentSearchMessageTime",
      "currentSearchingStatus",
    ]),
};

/**
 * The keys whose entries have the form { value, searchType }. The searching status holds
 * isSearching instead and therefore has a composable of its own.
 */
type ChoiceKey =
  | "currentSearchInputValue"
  | "currentSearchTypedText"
  | "currentSearchMessageType"
  | "currentSearchMessageTime";
type Choice<Key extends ChoiceKey> = NonNullable<StoreValue<"search", Key>>["value"];

/** What was last chosen for one search. The store has one place for both: what is meant for the other is skipped. */
export function useSearchChoice<Key extends ChoiceKey>(
  key: Key,
  searchType: SearchType,
  initial: Choice<Key>,
): Readonly<ShallowRef<Choice<Key>>> {
  const choice = shallowRef(initial);
  // The watcher must run at each write. If setText("a", "global") and setText("b", "conversation")
  // follow in one tick, a deferred watcher would see only the second, and the global search would
  // miss "a". Running at once also picks up what was stored before the component came.
  watch(
    useStoreKey("search", key),
    (told) => {
      // A missing entry leaves the last choice standing, as does one for the other search.
      if (told?.searchType === searchType) choice.value = told.value;
    },
    { immediate: true, flush: "sync" },
  );
  return choice;
}

/**
 * Starts as false and follows the status in the same way as useSearchChoice, with a synchronous
 * watcher for the same reason.
 */
export function useIsSearching(searchType: SearchType): Readonly<ShallowRef<boolean>> {
  const isSearching = shallowRef(false);
  watch(
    useStoreKey("search", "currentSearchingStatus"),
    (told) => {
      if (told?.searchType === searchType) isSearching.value = told.isSearching;
    },
    { immediate: true, flush: "sync" },
  );
  return isSearching;
}

/**
 * The key ties the value to its type for the callers; the cast is needed only because TypeScript
 * cannot resolve that tie inside the generic call.
 */
function write<Key extends StoreKey<"search">>(key: Key, value: StoreValue<"search", Key>): void {
  QEPStore.getInstance().update("search", key, value as never);
}
