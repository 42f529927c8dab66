/*
 * Holds the shared state of the contact screen in the "custom" part of the engine's store: the
 * selected contact, the open section, whether a search is on and what it found. One component
 * writes through contactView, others read the same keys through the composables, which supply
 * defaults for values not yet set. The two sides must therefore agree on the key names.
 */
import { QEPStore, type StoreKey } from "#chat-engine";
import type { TextIn } from "#texts";
import { computed, type ComputedRef } from "vue";

import { useStoreKey } from "../../shared/use-store-key.ts";
import type { ContactRecord } from "./contact-record.ts";

/**
 * People and groups are kept apart, each list with a label of its own.
 */
export interface ContactSearchResult {
  readonly user: SearchResultGroup;
  readonly group: SearchResultGroup;
}

interface SearchResultGroup {
  readonly label: TextIn<"QEPContact">;
  readonly list: readonly ContactRecord[];
}

/** What the search, the list and the details of the contact screen tell each other, through the store. */
export const contactView = {
  /** Nobody is selected without a contact. */
  select: (contact?: ContactRecord) => write("currentContactInfo", contact ?? {}),
  /** All sections are closed without a key. */
  openSection: (key = "") => write("currentContactListKey", key),
  setSearching: (isSearching: boolean) => write("currentContactSearchingStatus", isSearching),
  /** Nothing until a search has been answered. */
  showFound: (result: ContactSearchResult | undefined) =>
    write("currentContactSearchResult", result),
};

export function useSelectedContact(): ComputedRef<ContactRecord | undefined> {
  const selected = useStoreKey("custom", "currentContactInfo");
  return computed(() => {
    const contact = selected.value as Partial<ContactRecord> | undefined;
    // Clearing the selection stores an empty object, which is truthy. Only a kind shows that
    // somebody is selected; without one the answer is undefined.
    return contact?.kind && (contact as ContactRecord);
  });
}

export function useOpenSection(): ComputedRef<string> {
  const key = useStoreKey("custom", "currentContactListKey");
  // An empty key means that no section is open, also before anything was written.
  return computed(() => key.value ?? "");
}

export function useIsSearching(): ComputedRef<boolean> {
  const isSearching = useStoreKey("custom", "currentContactSearchingStatus");
  return computed(() => isSearching.value ?? false);
}

export function useFoundContacts(): ComputedRef<ContactSearchResult | undefined> {
  const result = useStoreKey("custom", "currentContactSearchResult");
  return computed(() => result.value as ContactSearchResult | undefined);
}

/**
 * The one way into the store for contactView. The cast gives up the check of the value's type, so
 * each caller has to pass what the reader of that key expects.
 */
function write(key: StoreKey<"custom">, value: unknown): void {
  QEPStore.getInstance().update("custom", key, value as never);
}
