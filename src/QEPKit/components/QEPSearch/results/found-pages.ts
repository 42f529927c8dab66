import { LatestCall } from "#common";
import type { FoundMessages, IsLost, SearchParams } from "#chat-engine";
import { delay, sumBy } from "es-toolkit";
import { computed, ref, shallowRef, watch } from "vue";

import { markTaskDone } from "../../../shared/onboarding-tasks.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";
import { cloudMessageSearch } from "../cloud-message-search.ts";

/** What one search has found so far, page by page. An answer to an earlier search comes too late. */
export class FoundPages<Entry> {
  readonly entries = computed(() => this.entriesOf(this.found.value));
  readonly totalCount = ref(0);
  /** The first page is on its way. */
  readonly isLoading = ref(false);
  /** Where the next page begins; empty after the last one. */
  readonly cursor = ref("");

  private readonly found = shallowRef<readonly FoundMessages[]>([]);
  private readonly searches = new LatestCall();
  private request: SearchParams = {};

  constructor(private readonly entriesOf: (found: readonly FoundMessages[]) => readonly Entry[]) {
    watch(
      useStoreKey("chat", "latestLoss"),
      (isLost) => {
        if (isLost) this.dropLost(isLost);
      },
      { flush: "sync" },
    );
  }

  /** The pause lets a next search take the place of this one before the service is asked. */
  async search(request: SearchParams, pauseMs = 0): Promise<void> {
    this.clear();
    this.request = request;
    this.isLoading.value = true;
    const isLatest = this.searches.join();
    if (pauseMs > 0) await delay(pauseMs);
    if (isLatest()) await this.loadPage();
  }

  /** After a failure the same page can be asked for again. */
  async loadPage(): Promise<void> {
    const isLatest = this.searches.join();
    const cursor = this.cursor.value;
    const answer = await cloudMessageSearch(cursor ? { ...this.request, cursor } : this.request);
    markTaskDone("searchCloudMessage");
    if (!isLatest()) return;

    this.isLoading.value = false;
    if (!answer) return;
    const { searchResultList, totalCount, cursor: next = "" } = answer.data;
    this.found.value = [...this.found.value, ...(searchResultList ?? [])];
    this.totalCount.value = totalCount;
    this.cursor.value = next;
  }

  /** Gives up what is on its way, too. */
  clear(): void {
    this.searches.cancel();
    this.found.value = [];
    this.totalCount.value = 0;
    this.cursor.value = "";
    this.isLoading.value = false;
  }

  private dropLost(isLost: IsLost): void {
    const before = this.found.value;
    this.found.value = before.flatMap((found) => withoutLost(found, isLost));
    const count = (found: readonly FoundMessages[]) =>
      sumBy(found, ({ messageList }) => messageList.length);
    this.totalCount.value -= count(before) - count(this.found.value);
  }
}

function withoutLost(found: FoundMessages, isLost: IsLost): FoundMessages | [] {
  // There can be more messages than are listed, or none are.
  const { conversationID = "" } = found.conversation ?? {};
  if (isLost({ ID: "", conversationID })) return [];

  const messageList = found.messageList.filter((message) => !isLost(message));
  const lostCount = found.messageList.length - messageList.length;
  const messageCount = found.messageCount - lostCount;
  if (messageCount <= 0) return [];
  return lostCount > 0 ? { ...found, messageList, messageCount } : found;
}
