import { findAvatar, type GroupMemberProfile, QEPStore } from "#chat-engine";
import { type Choosable, LatestCall } from "#common";
import { uniqBy } from "es-toolkit";
import { computed, ref, type Ref, shallowRef } from "vue";

import { useUserInfoExcludeVolume } from "../../bindings/view-contexts.ts";
import { CallService } from "../../service/call-service.ts";
import { CallStore } from "../../store/call-store.ts";

const PAGE_SIZE = 30;

export interface Invitee extends Choosable {
  readonly nick: string;
  readonly avatar: string;
}

interface GroupMembers {
  /** Those who are loaded and match the search. Whoever is in the call already can't be chosen. */
  readonly members: Readonly<Ref<readonly Invitee[]>>;
  /** Of the group; 0 when unknown. */
  readonly total: Readonly<Ref<number>>;
  readonly isLoading: Readonly<Ref<boolean>>;
  loadMore(): Promise<void>;
  /** An empty text shows everybody again. */
  search(text: string): Promise<void>;
}

/** The members of the chat group in which the call is, page by page. */
export function useGroupMembers(): GroupMembers {
  const service = CallService.getInstance();
  const { localUserInfoExcludeVolume: localUser, remoteUserListExcludeVolume: remoteUsers } =
    useUserInfoExcludeVolume();

  const loaded = shallowRef(readOpenGroup().map(toInvitee));
  const total = ref(0);
  const isLoading = ref(false);
  const isSearching = ref(false);
  const searchText = ref("");
  const searches = new LatestCall();
  let offset = 0;

  const members = computed(() => {
    const inCall = new Set([localUser.value, ...remoteUsers.value].map(({ userId }) => userId));
    return loaded.value
      .filter(({ userID, nick }) => [userID, nick].some((name) => name.includes(searchText.value)))
      .map((member) => ({ ...member, isDisabled: inCall.has(member.userID) }));
  });

  /** A page that could not be read is asked for again the next time. */
  async function loadMore(): Promise<void> {
    if (isLoading.value) return;

    isLoading.value = true;
    if (total.value === 0) void loadTotal();
    const knownCount = loaded.value.length;
    let pageSize: number;
    do {
      const page = await service.getGroupMemberList(PAGE_SIZE, offset);
      pageSize = page.length;
      offset += pageSize;
      add(page);
      // The first pages may hold nobody but those whom the open chat has listed.
    } while (pageSize > 0 && loaded.value.length === knownCount && offset <= knownCount);
    isLoading.value = false;
  }

  /** Whose page isn't loaded yet is found by user ID. */
  async function search(text: string): Promise<void> {
    const isLatest = searches.begin();
    const wanted = text.trim();
    searchText.value = wanted;
    isSearching.value = wanted !== "" && !loaded.value.some(({ userID }) => userID === wanted);
    if (!isSearching.value) return;

    add(await service.findGroupMember(wanted));
    if (isLatest()) isSearching.value = false;
  }

  /** Whoever joins meanwhile moves others to the next page. */
  function add(members: readonly GroupMemberProfile[]): void {
    loaded.value = uniqBy([...loaded.value, ...members.map(toInvitee)], ({ userID }) => userID);
  }

  async function loadTotal(): Promise<void> {
    const { memberCount = 0 } = await service.getGroupProfile();
    total.value = memberCount;
  }

  void (loaded.value.length > 0 ? loadTotal() : loadMore());
  const isWaiting = computed(() => isLoading.value || isSearching.value);
  return { members, total, isLoading: isWaiting, loadMore, search };
}

/** Whom the page has listed already, when it is the group of the open chat: a busy line would let them wait. */
function readOpenGroup(): readonly GroupMemberProfile[] {
  const store = QEPStore.getInstance();
  const isOpen =
    store.getData("group", "currentGroupID") === CallStore.getInstance().getData("call", "groupID");
  return isOpen ? store.getData("group", "currentGroupMemberList") : [];
}

function toInvitee({ userID, nick = "", avatar = "" }: GroupMemberProfile): Invitee {
  return { userID, nick, avatar: findAvatar(avatar) };
}
