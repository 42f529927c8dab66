import { LatestCall } from "#common";
import type { FoundMessages, SearchParams } from "#chat-engine";
import { delay } from "es-toolkit";
import { ref, shallowRef } from "vue";

import { markTaskDone } from "../../../shared/onboarding-tasks.ts";
import { cloudMessageSearch } from "../cloud-message-search.ts";

/** What one search has found so far, page by page. An answer to an earlier search comes too late. */
export class FoundPages<Entry> {
  readonly entries = shallowRef<readonly Entry[]>([]);
  readonly totalCount = ref(0);
  /** The first page is on its way. */
  readonly isLoading = ref(false);
  /** Where the next page begins; empty after the last one. */
  readonly cursor = ref("");

  private readonly searches = new LatestCall();
  private request: SearchParams = {};

  constructor(private readonly entriesOf: (found: readonly FoundMessages[]) => readonly Entry[]) {}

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
    this.entries.value = [...this.entries.value, ...this.entriesOf(searchResultList ?? [])];
    this.totalCount.value = totalCount;
    this.cursor.value = next;
  }

  /** Gives up what is on its way, too. */
  clear(): void {
    this.searches.cancel();
    this.entries.value = [];
    this.totalCount.value = 0;
    this.cursor.value = "";
    this.isLoading.value = false;
  }
}
