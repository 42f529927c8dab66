/*
 * Hands group operations on to the chat client, and writes its answers and events into the "group"
 * part of the store. What concerns the open group goes through one CurrentGroup object, which also
 * tells whether an ID is that of the open group. init has to run at each login: it forgets what
 * was loaded before, registers four event handlers and then fetches the group list once by itself.
 * Many operations only return the client's answer and write nothing here. The applications to join
 * are fetched again as a whole whenever a notice, a tip or a decision suggests that they have
 * changed.
 */
import {
  GroupNoticeType,
  EVENT,
  payloadOf,
  TYPES,
  type ChatInstance,
  type ChatMessage,
  type EventContents,
  type GroupProfile,
  type PluginOperations,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import type { GroupModel } from "../models/group-model.ts";
import type { GroupState } from "../store/group-store.ts";
import { CurrentGroup } from "./current-group.ts";

/**
 * Takes the type of an event's data out of EventContents, so that a handler's parameter follows
 * the declaration of its event. An event declared without data gives never, which makes a wrong
 * name show up when the handler is registered.
 */
type Data<Name extends keyof EventContents> = EventContents[Name] extends { readonly data: infer D }
  ? D
  : never;

/** Of the notices about groups, those that somebody asks to join, and that another administrator has refused it. */
const APPLICATION_NOTICES: readonly unknown[] = [
  GroupNoticeType.APPLICATION,
  GroupNoticeType.APPLICATION_SETTLED,
];

/** Keeps the user's groups and the open one in the store, and does what people want with them. */
export class QEPGroupService extends ClientAccess {
  /**
   * Filled by the first getInstance; later calls get the same object, and with it the same open
   * group.
   */
  private static instance: QEPGroupService | undefined;

  readonly serv = "QEPGroupService";

  /**
   * Shared by the operations and the event handlers, so both judge by the same open group.
   */
  private readonly current = new CurrentGroup();
  /**
   * Set as soon as the first list with a managed group arrives, so that later list updates do not
   * fetch the applications again. init sets it back for the next login.
   */
  private areApplicationsLoaded = false;

  static getInstance(): QEPGroupService {
    return (this.instance ??= new QEPGroupService());
  }

  /** At every login of the engine. */
  init(): void {
    // Both resets come before the handlers and loadList, because the first list that arrives
    // already reads areApplicationsLoaded.
    this.current.forgetLoaded();
    this.areApplicationsLoaded = false;
    const { eventCenter } = this.getEngine();
    eventCenter.addEvent(EVENT.GROUP_LIST_UPDATED, (groups) => this.onGroupListUpdated(groups));
    eventCenter.addEvent(EVENT.GROUP_ATTRIBUTES_UPDATED, (change) =>
      this.onGroupAttributesUpdated(change),
    );
    eventCenter.addEvent(EVENT.GROUP_COUNTER_UPDATED, (change) =>
      this.onGroupCounterUpdated(change),
    );
    eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, (messages) => this.onMessageReceived(messages));
    // Not awaited, so init returns at once. loadList catches its own failures, so no rejection is
    // left unhandled.
    void this.loadList();
  }

  /** Opens a group for the screens; the empty ID closes it. */
  async switchGroup(groupID: string): Promise<GroupState["currentGroup"]> {
    return this.current.open(groupID);
  }

  /** After each log-in: nobody has told the client what happened in the open group meanwhile. */
  refreshCurrentGroup(): Promise<void> {
    return this.current.refresh();
  }

  /**
   * Only returns the answer. The store's groupList is written by onGroupListUpdated and
   * changeListed.
   */
  readonly getGroupList = async () => this.client.getGroupList();

  readonly getGroupProfile: ChatInstance["getGroupProfile"] = async (options) => {
    const answer = await this.client.getGroupProfile(options);
    // The ID goes along with the profile, since the group asked for need not be the open one.
    this.current.takeProfile(options.groupID, answer.data.group);
    return answer;
  };

  /** Says of the group as well whether the user is in it. */
  async searchGroupByID(groupID: string) {
    const answer = await this.client.searchGroupByID(groupID);
    // Read after the await, so that a group joined while the search ran counts as joined. While
    // the list is still empty, the answer is false.
    const joinedGroups = this.store.getData("group", "groupList");
    const isJoinedGroup = joinedGroups.some((group) => group.groupID === groupID);
    // Builds new objects around the answer, so the client's own objects do not get the extra
    // field.
    return { ...answer, data: { group: { ...answer.data.group, isJoinedGroup } } };
  }

  readonly createGroup: ChatInstance["createGroup"] = async (options) =>
    this.client.createGroup(options);

  readonly updateGroupProfile: ChatInstance["updateGroupProfile"] = async (options) =>
    this.client.updateGroupProfile(options);

  readonly changeGroupOwner: ChatInstance["changeGroupOwner"] = async (options) =>
    this.client.changeGroupOwner(options);

  readonly joinGroup: ChatInstance["joinGroup"] = async (options) => this.client.joinGroup(options);

  readonly quitGroup: ChatInstance["quitGroup"] = async (groupID) => this.client.quitGroup(groupID);

  readonly dismissGroup: ChatInstance["dismissGroup"] = async (groupID) =>
    this.client.dismissGroup(groupID);

  readonly getGroupOnlineMemberCount: ChatInstance["getGroupOnlineMemberCount"] = async (groupID) =>
    this.client.getGroupOnlineMemberCount(groupID);

  readonly getGroupApplicationList: ChatInstance["getGroupApplicationList"] = async () => {
    const answer = await this.client.getGroupApplicationList();
    // Replaces the whole list. When the request fails, the line is not reached and the earlier
    // list stays.
    this.store.update("group", "groupApplicationList", answer.data.applicationList);
    return answer;
  };

  readonly handleGroupApplication: ChatInstance["handleGroupApplication"] = async (decision) => {
    const answer = await this.client.handleGroupApplication(decision);
    // The list is fetched anew instead of taking the one entry out. The caller gets the answer to
    // the decision without waiting for that, and a failure of the reload does not make the
    // decision look failed.
    void this.markApplications();
    return answer;
  };

  readonly getGroupMemberList: ChatInstance["getGroupMemberList"] = async (options) =>
    this.current.loadMembers(options);

  /** Lists further members of the open group. Answers whether there are more. */
  async loadMoreMembers(groupID: string): Promise<boolean> {
    return this.current.loadMoreMembers(groupID);
  }

  readonly getGroupMemberProfile: ChatInstance["getGroupMemberProfile"] = async (options) =>
    this.current.loadProfiles(options);

  readonly addGroupMember: ChatInstance["addGroupMember"] = async (options) => {
    const answer = await this.client.addGroupMember(options);
    // Asked after the await, because another group may have been opened while the request ran; its
    // members must not be mixed with these.
    if (this.current.isCurrent(options.groupID)) {
      this.current.takeProfile(options.groupID, answer.data.group);
      // Takes the users whom the answer names as added, not those who were asked for, as some of
      // them may not have got in. The caller does not wait for it.
      void this.current.addMemberList(answer.data.successUserIDList);
    }
    return answer;
  };

  readonly deleteGroupMember: ChatInstance["deleteGroupMember"] = async (options) => {
    const answer = await this.client.deleteGroupMember(options);
    if (this.current.isCurrent(options.groupID)) {
      // Goes by the IDs in the answer, so that a user whom the client did not remove stays listed.
      this.current.removeMemberList(answer.data.userIDList);
      this.current.takeProfile(options.groupID, answer.data.group);
    }
    return answer;
  };

  readonly setGroupMemberMuteTime: ChatInstance["setGroupMemberMuteTime"] = async (options) =>
    this.client.setGroupMemberMuteTime(options);

  readonly setGroupMemberRole: ChatInstance["setGroupMemberRole"] = async (options) =>
    this.client.setGroupMemberRole(options);

  readonly setGroupMemberNameCard: ChatInstance["setGroupMemberNameCard"] = async (options) =>
    this.client.setGroupMemberNameCard(options);

  readonly setGroupMemberCustomField: ChatInstance["setGroupMemberCustomField"] = async (options) =>
    this.client.setGroupMemberCustomField(options);

  /**
   * Typed by PluginOperations and not by ChatInstance, so it is asked for by its name through the
   * inherited ask instead of being called on the client.
   */
  readonly markGroupMemberList: PluginOperations["markGroupMemberList"] = async (options) =>
    this.ask("markGroupMemberList", options);

  readonly initGroupAttributes: ChatInstance["initGroupAttributes"] = async (options) =>
    this.client.initGroupAttributes(options);

  readonly setGroupAttributes: ChatInstance["setGroupAttributes"] = async (options) =>
    this.client.setGroupAttributes(options);

  readonly deleteGroupAttributes: ChatInstance["deleteGroupAttributes"] = async (options) =>
    this.client.deleteGroupAttributes(options);

  readonly getGroupAttributes: ChatInstance["getGroupAttributes"] = async (options) =>
    this.client.getGroupAttributes(options);

  readonly setGroupCounters: ChatInstance["setGroupCounters"] = async (options) =>
    this.client.setGroupCounters(options);

  readonly increaseGroupCounter: ChatInstance["increaseGroupCounter"] = async (options) =>
    this.client.increaseGroupCounter(options);

  readonly decreaseGroupCounter: ChatInstance["decreaseGroupCounter"] = async (options) =>
    this.client.decreaseGroupCounter(options);

  readonly getGroupCounters: ChatInstance["getGroupCounters"] = async (options) =>
    this.client.getGroupCounters(options);

  private onGroupListUpdated(groups: readonly GroupProfile[]): void {
    this.store.update("group", "groupList", groups);
    // The open group takes over its new entry. When the list no longer holds it, currentGroup
    // keeps its last value.
    const current = groups.find(({ groupID }) => this.current.isCurrent(groupID));
    if (current) this.store.update("group", "currentGroup", current);
    if (!this.areApplicationsLoaded && groups.some(isManaged)) {
      // Set before the request and not after its answer, so that a second list update in the
      // meantime starts no second request.
      this.areApplicationsLoaded = true;
      void this.markApplications();
    }
  }

  private onGroupAttributesUpdated({
    groupID,
    groupAttributes,
  }: Data<typeof EVENT.GROUP_ATTRIBUTES_UPDATED>): void {
    // Attributes are kept twice, for the open group and in its list entry, and both have to change
    // together.
    if (this.current.isCurrent(groupID)) {
      this.store.update("group", "currentGroupAttributes", groupAttributes);
    }
    this.changeListed(groupID, (group) => {
      group.groupAttributes = groupAttributes;
    });
  }

  private onGroupCounterUpdated({
    groupID,
    key,
    value,
  }: Data<typeof EVENT.GROUP_COUNTER_UPDATED>): void {
    if (this.current.isCurrent(groupID)) {
      const counters = this.store.getData("group", "currentGroupCounters");
      // Sets the one counter to the value that came and does not add it: { a: 2, b: 1 } with key
      // "a" and value 5 becomes { a: 5, b: 1 }.
      this.store.update("group", "currentGroupCounters", { ...counters, [key]: value });
    }
    this.changeListed(groupID, (group) => {
      // A group without counters works too, since spreading undefined adds nothing.
      group.groupCounters = { ...group.groupCounters, [key]: value };
    });
  }

  /**
   * Changes the list entry in place and then passes the same array through update, because a
   * change inside an entry does not go through the store by itself. A group that is not listed is
   * skipped.
   */
  private changeListed(groupID: string, change: (group: GroupModel) => void): void {
    const groups = this.store.getData("group", "groupList");
    const listed = groups.find((group) => group.groupID === groupID);
    if (!listed) return;

    change(listed);
    this.store.update("group", "groupList", groups);
  }

  private onMessageReceived(messages: readonly ChatMessage[]): void {
    for (const message of messages) this.current.takeTip(message);
    const notices = messages.filter(({ type }) => type === TYPES.MSG_GRP_SYS_NOTICE);
    // The new notices replace the earlier ones. A batch without notices leaves the list as it is,
    // hence the check of the length.
    if (notices.length > 0) this.store.update("group", "groupSystemNoticeList", notices);
    // One reload serves the whole batch, however many of its messages call for it.
    if (
      notices.some(isAboutApplications) ||
      messages.some((message) => this.hasBeenLetIn(message))
    ) {
      void this.markApplications();
    }
  }

  /** Another administrator has accepted somebody. */
  private hasBeenLetIn({ type, payload, conversationID }: ChatMessage): boolean {
    const tip = payloadOf({ type, payload }, TYPES.MSG_GRP_TIP);
    // A join matters only where the store holds an application for that group; other joins cost no
    // request.
    const applications = this.store.getData("group", "groupApplicationList");
    return (
      tip?.operationType === TYPES.GRP_TIP_MBR_JOIN &&
      applications.some(({ groupID }) => `${TYPES.CONV_GROUP}${groupID}` === conversationID)
    );
  }

  /** The list of chats shows where somebody waits to be let in. */
  private async markApplications(): Promise<void> {
    // Caught here because the callers do not await it.
    try {
      await this.getGroupApplicationList();
    } catch (error) {
      console.warn(`${this.serv}: the applications could not be loaded.`, error);
    }
  }

  /** What the client does not have yet comes with its event. */
  private async loadList(): Promise<void> {
    // Keeps the client that is asked, to compare it with the engine's after the await. If the
    // engine has another one by then, the list belongs to the earlier client and is dropped.
    const { client } = this;
    if (!client.isReady()) return;

    try {
      const { groupList } = (await client.getGroupList()).data;
      console.log(`${this.serv}.init, getGroupList count:${groupList.length}`);
      if (groupList.length > 0 && client === this.getEngine().chat) {
        this.onGroupListUpdated(groupList);
      }
    } catch (error) {
      console.warn(`${this.serv}.init, the groups could not be loaded.`, error);
    }
  }
}

/**
 * Only owners and administrators count, as the applications are loaded at the start for their
 * sake.
 */
function isManaged({ selfInfo }: GroupProfile): boolean {
  return selfInfo.role === TYPES.GRP_MBR_ROLE_OWNER || selfInfo.role === TYPES.GRP_MBR_ROLE_ADMIN;
}

function isAboutApplications(notice: ChatMessage): boolean {
  // For a message without such a payload operationType is undefined, and the answer is false.
  const { operationType } = payloadOf(notice, TYPES.MSG_GRP_SYS_NOTICE) ?? {};
  return APPLICATION_NOTICES.includes(operationType);
}
