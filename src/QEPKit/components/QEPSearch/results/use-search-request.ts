import { MAX_KEYWORDS, type SearchParams, type SearchType } from "#chat-engine";
import { computed } from "vue";

import { defaultSearchTime, defaultSearchTypes } from "../search-choices.ts";
import { useSearchChoice } from "../search-view.ts";

/** What the service is asked for one search. It changes with every choice that asks for something else. */
export function useSearchRequest(searchType: SearchType) {
  const text = useSearchChoice("currentSearchInputValue", searchType, "");
  const time = useSearchChoice("currentSearchMessageTime", searchType, defaultSearchTime);
  const messageType = useSearchChoice(
    "currentSearchMessageType",
    searchType,
    defaultSearchTypes[searchType],
  );
  const messageTypeList = computed(() => messageType.value.value);
  /** Of longer sentences the first words decide. */
  const keywords = computed(() => text.value.split(/\s+/).filter(Boolean).slice(0, MAX_KEYWORDS));

  const request = computed((): SearchParams => ({
    ...(keywords.value.length > 0 && { keywordList: keywords.value }),
    messageTypeList: messageTypeList.value,
    ...time.value.value,
    keywordListMatchType: "and",
  }));
  return { request, keywords, messageType };
}
