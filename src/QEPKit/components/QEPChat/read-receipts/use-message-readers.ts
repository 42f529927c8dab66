/*
 * Loads the members who have read a group message and those who have not, in pages of up to 100,
 * into two reactive lists. The first pages of both come at once and again whenever the stored read
 * count changes, while loadMore extends one list from the cursor of its last page. Both ways run
 * through fetchInto, which raises the fetching flag and turns a failure into a warning. A shared
 * LatestCall hands each load a check that decides whether its result may still be stored.
 */
import { QEPChatService, QEPStore, type ReadMembers } from "#chat-engine";
import { LatestCall } from "#common";
import { computed, ref, shallowReactive, watch } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";

export type ReaderKind = "unread" | "read";
export type Reader = ReadMembers["readUserInfoList"][number];

interface ReaderList {
  readonly members: readonly Reader[];
  readonly cursor: string;
  readonly isCompleted: boolean;
}

const MEMBERS_PER_PAGE = 100;
const KINDS: readonly ReaderKind[] = ["unread", "read"];

/** Who has read a message of the user's in a group and who has not, page by page. */
export function useMessageReaders(messageID: string) {
  const lists = shallowReactive<Partial<Record<ReaderKind, ReaderList>>>({});
  const isFetching = ref(false);
  const loads = new LatestCall();

  const messageList = useStoreKey("chat", "messageList");
  const counts = computed((): Readonly<Record<ReaderKind, number>> => {
    // Read just to register the dependency: a new message list makes the counts be taken from the
    // store again.
    void messageList.value;
    const { readCount = 0, unreadCount = 0 } =
      QEPStore.getInstance().getMessageModel(messageID)?.readReceiptInfo ?? {};
    return { read: readCount, unread: unreadCount };
  });
  watch(() => counts.value.read, reload, { immediate: true });

  async function reload(): Promise<void> {
    const isLatest = loads.begin();
    await fetchInto(async () => {
      const pages = await Promise.all(KINDS.map((kind) => loadPage(messageID, kind)));
      // Promise.all keeps the order of KINDS, so the index finds the right page. If one request
      // fails, neither list is replaced.
      if (isLatest()) for (const [index, kind] of KINDS.entries()) lists[kind] = pages[index];
    }, isLatest);
  }

  async function loadMore(kind: ReaderKind): Promise<void> {
    const known = lists[kind];
    // Without a first page there is no cursor to go on from. During a fetch, a second call would
    // use the same cursor and append the same members twice.
    if (!known || known.isCompleted || isFetching.value) return;

    const isLatest = loads.join();
    await fetchInto(async () => {
      const page = await loadPage(messageID, kind, known.cursor);
      if (isLatest()) lists[kind] = { ...page, members: [...known.members, ...page.members] };
    }, isLatest);
  }

  async function fetchInto(fetch: () => Promise<void>, isLatest: () => boolean): Promise<void> {
    isFetching.value = true;
    try {
      await fetch();
    } catch (error) {
      console.warn(`ReadReceiptPanel: the readers of ${messageID} could not be loaded.`, error);
    } finally {
      // An outdated load leaves the flag alone, because a newer one may still be running.
      if (isLatest()) isFetching.value = false;
    }
  }

  /** The store's numbers may be missing or older than the list. */
  function countOf(kind: ReaderKind): number | undefined {
    // A completed list is exact, so its own length counts. Otherwise the larger number wins: 100
    // loaded members and a stored count of 250 give 250, but a stored 0 gives 100.
    const list = lists[kind];
    if (!list || list.isCompleted) return list?.members.length;
    return Math.max(list.members.length, counts.value[kind]);
  }

  return { lists, countOf, isFetching, loadMore };
}

async function loadPage(messageID: string, kind: ReaderKind, cursor = ""): Promise<ReaderList> {
  const message = QEPStore.getInstance().getMessageModel(messageID);
  // The error ends in fetchInto as a warning, and the lists stay as they were.
  if (!message) throw new Error(`Message ${messageID} is no longer in the chat.`);

  const { data } = await QEPChatService.getInstance().getGroupMessageReadMemberList({
    message,
    filter: kind === "read" ? 0 : 1,
    cursor,
    count: MEMBERS_PER_PAGE,
  });
  return {
    members: kind === "read" ? data.readUserInfoList : data.unreadUserInfoList,
    cursor: data.cursor,
    isCompleted: data.isCompleted,
  };
}
