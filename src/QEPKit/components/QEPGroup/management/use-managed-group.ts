/*
 * Joins the stored state of the current group with changes that the user has just made, and sends
 * those changes to the group service. Stored values flow into the computed group and into a sorted
 * local list of members; a profile or role change is laid over them before the request and dropped
 * if it is refused. Most actions run through one wrapper that turns an error into a message and
 * the answer false. Loading all members in the background and looking for strangers only log their
 * failures. The group ID is a function, so each request reads the current one.
 */
import { chunk } from "es-toolkit";
import { computed, shallowRef, watch } from "vue";

import {
  MAX_GROUP_MEMBERS,
  MAX_REMOVED_MEMBERS,
  QEPChatEngine,
  QEPGroupService,
  type GroupMemberProfile,
  type GroupProfile,
} from "#chat-engine";

import type { TransferCandidate } from "../../../common/transfer-candidate.ts";
import { showFailure } from "../../../shared/failure-texts.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";
import { tellLeftOut } from "../outcome-toasts.ts";
import { leadersFirst, type MemberAction } from "./group-members.ts";

/**
 * 30 days in seconds, 2,592,000. Lifting a mute sends 0 instead.
 */
const MUTE_TIME_S = 30 * 24 * 60 * 60;
/** Live groups are open to all: whoever is removed is kept out for a day. */
const BAN_TIME_S = 24 * 60 * 60;

const { GRP_AVCHATROOM, GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_MEMBER } =
  QEPChatEngine.getInstance().TYPES;

export type GroupChange = Partial<Pick<GroupProfile, "name" | "notification" | "muteAllMembers">>;

/**
 * The group that the panel shows, and what can be done with it. A change is shown at once and taken back when
 * the service refuses it, which the user is told.
 */
export function useManagedGroup(groupID: () => string) {
  const groups = QEPGroupService.getInstance();

  const storedGroup = useStoreKey("group", "currentGroup");
  // Laid over the stored group below. While it is empty, the stored values show through.
  const wantedChange = shallowRef<GroupChange>({});
  const group = computed(
    () => ({ ...storedGroup.value, ...wantedChange.value }) as Partial<GroupProfile>,
  );

  const storedMembers = useStoreKey("group", "currentGroupMemberList");
  const members = shallowRef<readonly GroupMemberProfile[]>([]);
  // Synchronous, because loadAllMembers reads the length of the list right after a page arrives; a
  // delayed watcher could leave it with the old count. Immediate, so that the list is filled from
  // the start.
  watch(storedMembers, takeStoredMembers, { immediate: true, flush: "sync" });
  const hasAllMembers = useStoreKey("group", "isCompleted");

  function takeStoredMembers(): void {
    members.value = leadersFirst(storedMembers.value);
  }

  // Builds a new array, as a shallowRef doesn't notice a change inside the old one. The change is
  // local: it lasts until takeStoredMembers next replaces the list.
  function changeMember(userID: string, change: Partial<GroupMemberProfile>): void {
    members.value = members.value.map((member) =>
      member.userID === userID ? { ...member, ...change } : member,
    );
  }

  /** Answers whether it worked. */
  async function attempt(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      showFailure(error);
      return false;
    }
  }

  /** The second of two presses would be told that the group doesn't exist. */
  let isLeaving = false;
  // Dismissing and quitting share the flag, so either blocks the other while it runs. The blocked
  // press answers false without a message. After a refusal the flag is lowered again, and the user
  // can retry.
  async function leave(work: () => Promise<unknown>): Promise<boolean> {
    if (isLeaving) return false;

    isLeaving = true;
    const isDone = await attempt(work);
    isLeaving = false;
    return isDone;
  }

  async function updateProfile(change: GroupChange): Promise<boolean> {
    wantedChange.value = change;
    const isDone = await attempt(() =>
      groups.updateGroupProfile({ groupID: groupID(), ...change }),
    );
    // Only the latest change may clear the overlay. If a second one started meanwhile, the object
    // differs, and the end of the first must not hide it.
    if (wantedChange.value === change) wantedChange.value = {};
    return isDone;
  }

  async function removeMembers(userIDs: readonly string[]): Promise<void> {
    const ban = group.value.type === GRP_AVCHATROOM ? { duration: BAN_TIME_S } : {};
    // The portions go one after another. When one is refused, those before it stay removed and
    // those after it aren't sent.
    for (const userIDList of chunk(userIDs, MAX_REMOVED_MEMBERS)) {
      await groups.deleteGroupMember({ groupID: groupID(), userIDList, reason: "", ...ban });
    }
  }

  async function toggleAdmin(userID: string): Promise<void> {
    const member = members.value.find((candidate) => candidate.userID === userID);
    // The role is the opposite of the one shown: an administrator becomes a plain member, anybody
    // else an administrator.
    const role = member?.role === GRP_MBR_ROLE_ADMIN ? GRP_MBR_ROLE_MEMBER : GRP_MBR_ROLE_ADMIN;
    changeMember(userID, { role });
    try {
      await groups.setGroupMemberRole({ groupID: groupID(), userID, role });
    } catch (error) {
      // The store still has the old role. Throwing again lets attempt tell the user and answer
      // false.
      takeStoredMembers();
      throw error;
    }
  }

  async function mute(userID: string, muteTime: number): Promise<void> {
    // The end of the mute comes with the answer, so the list changes only afterwards and a refusal
    // leaves nothing to take back.
    const { data } = await groups.setGroupMemberMuteTime({ groupID: groupID(), userID, muteTime });
    changeMember(userID, { muteUntil: data.member.muteUntil });
  }

  async function add(people: readonly TransferCandidate[]): Promise<void> {
    const userIDList = people.map(({ userID }) => userID);
    const { data } = await groups.addGroupMember({ groupID: groupID(), userIDList });
    // The request can succeed while some people are left out. The answer has only their IDs, so
    // they are looked up in people to get their names.
    const leftOut = new Set([...data.failureUserIDList, ...data.overLimitUserIDList]);
    tellLeftOut(people.filter(({ userID }) => leftOut.has(userID)));
  }

  // "add" is handled apart because it needs the people themselves to name those left out; IDs are
  // enough for the rest.
  const actions: Readonly<
    Record<Exclude<MemberAction, "add">, (userIDs: readonly string[]) => Promise<unknown>>
  > = {
    remove: removeMembers,
    // Only the first ID counts here and in the actions below, which matches their pickers of one
    // member at a time.
    addAdmin: ([userID]) => toggleAdmin(userID),
    removeAdmin: ([userID]) => toggleAdmin(userID),
    changeOwner: ([newOwnerID]) => groups.changeGroupOwner({ groupID: groupID(), newOwnerID }),
    addMute: ([userID]) => mute(userID, MUTE_TIME_S),
    removeMute: ([userID]) => mute(userID, 0),
  };

  /** Those of them who aren't in the group, though most of its members may not be loaded. Nobody is added twice. */
  async function findStrangers<Person extends { readonly userID: string }>(
    people: readonly Person[],
  ): Promise<Person[]> {
    const known = new Set(members.value.map(({ userID }) => userID));
    const others = people.filter(({ userID }) => !known.has(userID));
    // With the complete list loaded, the local comparison is final and saves a request.
    if (hasAllMembers.value) return others;

    const userIDList = others.map(({ userID }) => userID);
    try {
      const { data } = await groups.getGroupMemberProfile({ groupID: groupID(), userIDList });
      for (const { userID } of data.memberList) known.add(userID);
    } catch (error) {
      // Without an answer, known holds just the loaded members, so somebody who is already in the
      // group may still be offered.
      console.warn(`Who is in the group ${groupID()} already could not be asked.`, error);
    }
    return others.filter(({ userID }) => !known.has(userID));
  }

  /** The administrators come first, and the others for as long as somebody looks at them: any may be muted. */
  async function loadAllMembers(isWanted: () => boolean): Promise<void> {
    // Remembered so that loading stops once the panel shows another group.
    const loadedID = groupID();
    const canGoOn = (): boolean =>
      isWanted() &&
      groupID() === loadedID &&
      !hasAllMembers.value &&
      members.value.length < MAX_GROUP_MEMBERS;
    try {
      // Live groups don't list them by what they may do.
      if (canGoOn() && group.value.type !== GRP_AVCHATROOM) {
        await groups.getGroupMemberList({ groupID: loadedID, role: GRP_MBR_ROLE_ADMIN });
      }
      // The condition does all the work: it checks again whether to go on, loads one page, and
      // ends when the answer is falsy.
      while (canGoOn() && (await groups.loadMoreMembers(loadedID)));
    } catch (error) {
      console.warn("getGroupMemberList error:", error);
    }
  }

  return {
    group,
    members,
    hasAllMembers,
    updateProfile,
    runAction: (action: MemberAction, people: readonly TransferCandidate[]) =>
      attempt(() =>
        action === "add" ? add(people) : actions[action](people.map(({ userID }) => userID)),
      ),
    // Unlike loadAllMembers, this tells the user when a page can't be loaded.
    loadMoreMembers: () => attempt(() => groups.loadMoreMembers(groupID())),
    loadAllMembers,
    findStrangers,
    dismiss: () => leave(() => groups.dismissGroup(groupID())),
    quit: () => leave(() => groups.quitGroup(groupID())),
  };
}
