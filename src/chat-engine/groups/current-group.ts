import { chunk, delay } from "es-toolkit";

import {
  ERROR_CODE,
  MAX_NAMED_MEMBERS,
  payloadOf,
  TYPES,
  type ChatInstance,
  type ChatMessage,
  type GroupMemberProfile,
  type GroupProfile,
  type GroupTipContent,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import type { GroupState } from "../store/group-store.ts";
import { tellsOfDeparture } from "./departures.ts";

type MemberPageOptions = Parameters<ChatInstance["getGroupMemberList"]>[0];
type NamedMembersOptions = Parameters<ChatInstance["getGroupMemberProfile"]>[0];

/** All that a screen shows of a group when it opens it. */
interface LoadedGroup {
  readonly group: GroupProfile;
  readonly memberList: readonly GroupMemberProfile[];
  readonly groupAttributes: GroupState["currentGroupAttributes"];
  readonly counters: GroupState["currentGroupCounters"];
  /** Where its second page of members begins, 0 when there is none. */
  readonly offset: number;
}

/** Whoever comes back to a group so soon sees it without asking the service, unless there is news of it. */
const LOADED_GROUP_LIFETIME_MS = 5000;
/** The client asks only now and then who is in a live group. */
const REFUSED_LIST_PAUSE_MS = 3000;

type ToldMembers = GroupTipContent["memberList"];

const MEMBER_CHANGES: readonly number[] = [
  TYPES.GRP_TIP_MBR_SET_ADMIN,
  TYPES.GRP_TIP_MBR_CANCELED_ADMIN,
  TYPES.GRP_TIP_MBR_PROFILE_UPDATED,
  TYPES.GRP_TIP_UNBAN_AVCHATROOM_MEMBER,
];

/** The group that the open chat or the group screens show, with its members, attributes and counters. */
export class CurrentGroup extends ClientAccess {
  private readonly loadedGroups = new Map<string, LoadedGroup>();
  /** How many of the listed members have left so far. */
  private leftCount = 0;

  /** The next user sees nothing that the last one has loaded. */
  forgetLoaded(): void {
    this.loadedGroups.clear();
  }

  isCurrent(groupID: string): boolean {
    return groupID !== "" && this.groupID === groupID;
  }

  /** The empty ID closes the group. One that the user has lost is not opened. */
  async open(groupID: string): Promise<GroupState["currentGroup"]> {
    const conversation = this.store.getConversationModel(`${TYPES.CONV_GROUP}${groupID}`);
    const isLost = (conversation?.operationType ?? 0) > 0;
    if (isLost || this.isCurrent(groupID)) return this.store.getData("group", "currentGroup");

    this.close();
    if (!groupID) return {};

    this.store.update("group", "currentGroupID", groupID);
    await this.show(groupID);
    setTimeout(() => this.loadedGroups.delete(groupID), LOADED_GROUP_LIFETIME_MS);
    return this.store.getData("group", "currentGroup");
  }

  /** Until the answers are there, the screens show what they have. */
  async refresh(): Promise<void> {
    const { groupID } = this;
    if (!groupID) return;

    this.store.reset("group", ["currentGroupMemberList", "offset", "isCompleted"]);
    try {
      await this.load(groupID);
    } catch (error) {
      console.warn(`The group ${groupID} could not be loaded anew.`, error);
    }
  }

  takeProfile(groupID: string, group: GroupProfile | undefined): void {
    if (group && this.isCurrent(groupID)) this.store.update("group", "currentGroup", group);
  }

  /** Without an offset it is the page after the last one. Members of one role are listed beside the pages. */
  async loadMembers(options: MemberPageOptions): ReturnType<ChatInstance["getGroupMemberList"]> {
    const { groupID, role } = options;
    if (role) {
      const leaders = await this.client.getGroupMemberList(options);
      if (this.isCurrent(groupID)) this.updateMemberList(leaders.data.memberList);
      return leaders;
    }

    const { offset = this.store.getData("group", "offset") } = options;
    const leftBefore = this.leftCount;
    const answer = await this.askForMembers({ ...options, offset });
    if (this.isCurrent(groupID)) {
      let nextOffset = answer.data.offset;
      const left = this.isPagedByNumber ? this.leftCount - leftBefore : 0;
      // Those who left meanwhile may have moved others out of this page: it is asked for again.
      if (left > 0) nextOffset = Math.max((offset || nextOffset) - left, 0);
      this.updateMemberList(answer.data.memberList);
      this.setNextPage(nextOffset);
    }
    return answer;
  }

  /** Goes on until somebody new is listed: a page may hold only those who have just come. Answers whether there are more. */
  async loadMoreMembers(groupID: string): Promise<boolean> {
    const count = () => this.store.getData("group", "currentGroupMemberList").length;
    const countBefore = count();
    const hasMore = () => this.isCurrent(groupID) && !this.store.getData("group", "isCompleted");
    do await this.loadMembers({ groupID });
    while (hasMore() && count() <= countBefore);
    return hasMore();
  }

  /** However many they are. The client leaves out whoever is too much for one request. */
  async loadProfiles({
    userIDList,
    ...options
  }: NamedMembersOptions): ReturnType<ChatInstance["getGroupMemberProfile"]> {
    const answers = await Promise.all(
      chunk(userIDList, MAX_NAMED_MEMBERS).map((portion) =>
        this.client.getGroupMemberProfile({ ...options, userIDList: portion }),
      ),
    );
    return { code: 0, data: { memberList: answers.flatMap(({ data }) => data.memberList) } };
  }

  takeTip(message: ChatMessage): void {
    const tip = payloadOf(message, TYPES.MSG_GRP_TIP);
    const { operationType, userIDList = [], memberList = [], newGroupProfile } = tip ?? {};
    if (operationType === undefined) return;

    const groupID = message.conversationID?.slice(TYPES.CONV_GROUP.length) ?? "";
    this.loadedGroups.delete(groupID);
    if (!this.isCurrent(groupID)) return;

    if (newGroupProfile?.ownerID) void this.changeOwner(newGroupProfile.ownerID);
    if (operationType === TYPES.GRP_TIP_MBR_JOIN) {
      void this.addMemberList(userIDList, memberList);
    } else if (tellsOfDeparture(message)) {
      this.removeMemberList(userIDList);
    } else if (MEMBER_CHANGES.includes(operationType)) {
      void this.updateGroupMember(userIDList, memberList);
    }
  }

  /** New members are listed even when no more is known of them than their tip has told, as in live groups. */
  async addMemberList(userIDs: readonly string[], told: ToldMembers = []): Promise<void> {
    const describe = (userID: string) => {
      const member = told.find((candidate) => candidate.userID === userID) ?? { userID };
      return describeUnknownMember(member, this.muteEnd(member.muteTime));
    };
    await this.refreshMembers(userIDs, () => userIDs.map(describe));
  }

  removeMemberList(userIDs: readonly string[]): void {
    const members = this.store.getData("group", "currentGroupMemberList");
    const others = members.filter(({ userID }) => !userIDs.includes(userID));
    this.store.update("group", "currentGroupMemberList", others);

    const left = members.length - others.length;
    const offset = this.store.getData("group", "offset");
    this.leftCount += left;
    // All behind them have moved up.
    if (this.isPagedByNumber) this.store.update("group", "offset", Math.max(offset - left, 0));
  }

  /** Live groups and communities name the next page by a mark of their own. */
  private get isPagedByNumber(): boolean {
    const { type = "" } = this.store.getData("group", "currentGroup");
    return type !== TYPES.GRP_AVCHATROOM && type !== TYPES.GRP_COMMUNITY;
  }

  private get groupID(): string {
    return this.store.getData("group", "currentGroupID");
  }

  private close(): void {
    this.store.reset(
      "group",
      [
        "currentGroupID",
        "currentGroup",
        "currentGroupAttributes",
        "currentGroupCounters",
        "currentGroupMemberList",
        "offset",
        "isCompleted",
      ],
      true,
    );
  }

  /** 0 when there is none. */
  private setNextPage(offset: number): void {
    this.store.update("group", "offset", offset);
    if (offset === 0) this.store.update("group", "isCompleted", true);
  }

  private async askForMembers(
    options: MemberPageOptions,
  ): ReturnType<ChatInstance["getGroupMemberList"]> {
    while (true) {
      try {
        return await this.client.getGroupMemberList(options);
      } catch (error) {
        const isTooEarly = (error as { code?: number }).code === ERROR_CODE.TOO_MANY_REQUESTS;
        if (!isTooEarly || !this.isCurrent(options.groupID)) throw error;
      }
      await delay(REFUSED_LIST_PAUSE_MS);
    }
  }

  private async show(groupID: string): Promise<void> {
    const loaded = this.loadedGroups.get(groupID);
    if (!loaded) return this.load(groupID);

    this.updateMemberList(loaded.memberList);
    this.store.update("group", "currentGroup", loaded.group);
    this.store.update("group", "currentGroupAttributes", loaded.groupAttributes);
    this.store.update("group", "currentGroupCounters", loaded.counters);
    this.setNextPage(loaded.offset);
  }

  /** Each part is shown as soon as it is there. Nothing more is asked for once another group is open. */
  private async load(groupID: string): Promise<void> {
    const { group } = (await this.client.getGroupProfile({ groupID })).data;
    if (!this.isCurrent(groupID)) return;
    this.takeProfile(groupID, group);

    const { memberList, offset } = (await this.loadMembers({ groupID, offset: 0 })).data;
    if (!this.isCurrent(groupID)) return;

    const everything = { groupID, keyList: [] };
    const { groupAttributes } = (await this.client.getGroupAttributes(everything)).data;
    if (!this.isCurrent(groupID)) return;
    this.store.update("group", "currentGroupAttributes", groupAttributes);

    const counters = await this.loadCounters(groupID);
    if (!this.isCurrent(groupID)) return;
    this.store.update("group", "currentGroupCounters", counters);
    this.loadedGroups.set(groupID, { group, memberList, offset, groupAttributes, counters });
  }

  /** Not every application has them switched on at its service. */
  private async loadCounters(groupID: string): Promise<GroupState["currentGroupCounters"]> {
    try {
      return (await this.client.getGroupCounters({ groupID, keyList: [] })).data.counters;
    } catch (error) {
      console.warn(`The counters of the group ${groupID} could not be loaded.`, error);
      return {};
    }
  }

  /** Both the old and the new one have another role now. */
  private async changeOwner(newOwnerID: string): Promise<void> {
    const owners = this.store
      .getData("group", "currentGroupMemberList")
      .filter(({ role }) => role === TYPES.GRP_MBR_ROLE_OWNER);
    await this.updateGroupMember([...owners.map(({ userID }) => userID), newOwnerID]);
  }

  private async updateGroupMember(
    userIDs: readonly string[],
    told: ToldMembers = [],
  ): Promise<void> {
    await this.refreshMembers(userIDs, () => this.readMutes(told));
  }

  private readMutes(told: ToldMembers): GroupMemberProfile[] {
    return this.store.getData("group", "currentGroupMemberList").flatMap((member) => {
      const { muteTime } = told.find(({ userID }) => userID === member.userID) ?? {};
      return muteTime === undefined ? [] : [{ ...member, muteUntil: this.muteEnd(muteTime) }];
    });
  }

  /** Both in seconds. */
  private muteEnd(muteTime = 0): number {
    return muteTime && Math.floor(this.getServerTime() / 1000) + muteTime;
  }

  private async refreshMembers(
    userIDList: readonly string[],
    describeWithoutAnswer: () => GroupMemberProfile[],
  ): Promise<void> {
    const { groupID } = this;
    if (!groupID || userIDList.length === 0) return;

    let members: readonly GroupMemberProfile[];
    try {
      const answer = await this.loadProfiles({ groupID, userIDList });
      members = answer.data.memberList;
    } catch (error) {
      console.warn(`The members ${userIDList} of the group ${groupID} could not be loaded.`, error);
      members = describeWithoutAnswer();
    }
    if (this.isCurrent(groupID)) this.updateMemberList(members);
  }

  /** Each member is listed once, those with news at the end. */
  private updateMemberList(members: readonly GroupMemberProfile[]): void {
    const newIDs = new Set(members.map(({ userID }) => userID));
    const known = this.store.getData("group", "currentGroupMemberList");
    const others = known.filter(({ userID }) => !newIDs.has(userID));
    this.store.update("group", "currentGroupMemberList", [...others, ...members]);
  }
}

function describeUnknownMember(
  { userID, nick = "", avatar = "" }: ToldMembers[number],
  muteUntil: number,
): GroupMemberProfile {
  return {
    userID,
    avatar,
    nick,
    role: "",
    joinTime: 0,
    nameCard: "",
    muteUntil,
    memberCustomField: [],
    isOnline: false,
  };
}
