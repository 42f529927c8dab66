import { TYPES } from "../core/constants/public-types.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { GroupProfile } from "../records.ts";
import { createGroupProfile, type GroupNews, updateGroupProfile } from "./group-profile.ts";

/** Groups that belong to something else, such as a call, and are no chats of their own. */
const HIDDEN_TYPES: readonly string[] = [TYPES.GRP_ROOM, TYPES.GRP_LIVE];

/** The groups that the user is in. Their records live in the group store, where the rest of the client finds them. */
export class GroupDataHandler {
  private readonly leftGroupIDs = new Set<string>();
  private readonly listenersToLeaving: ((groupID: string) => void)[] = [];

  constructor(private readonly core: PluginCore) {}

  hasLocalGroup(groupID: string): boolean {
    return this.groups.has(groupID);
  }

  getLocalGroup(groupID: string): GroupProfile | undefined {
    return this.groups.get(groupID);
  }

  getLocalGroupList(): GroupProfile[] {
    return [...this.groups.values()].filter(({ type }) => !HIDDEN_TYPES.includes(type));
  }

  /** Takes in groups and what is new of those that are known. Whoever calls it decides when to tell the application. */
  updateLocalGroup(newsOfGroups: readonly GroupNews[]): void {
    for (const news of newsOfGroups) {
      const known = this.groups.get(news.groupID);
      if (known) {
        updateGroupProfile(known, news);
      } else {
        this.groups.set(news.groupID, createGroupProfile(news));
        if (this.leftGroupIDs.delete(news.groupID)) this.forgetMessages(news.groupID);
      }
      this.settleOwnMembership(this.groups.get(news.groupID)!, news);
    }
  }

  /** The user is in this group no more. */
  deleteLocalGroup(groupID: string): void {
    // While the list of groups is on its way, messages of one that isn't known yet are held already.
    this.leftGroupIDs.add(groupID);
    if (!this.groups.delete(groupID)) return;

    // The service forgets these as well, so that they are gone when the user comes back. A later group may have the same ID,
    // and numbers its messages from 1.
    this.core.appStore.conversationStore.updateConversation(
      `${TYPES.CONV_GROUP}${groupID}`,
      { isPinned: false, messageRemindType: TYPES.MSG_REMIND_ACPT_AND_NOTE, _countedSequence: 0 },
      { needSort: true },
    );
    for (const listener of this.listenersToLeaving) listener(groupID);
  }

  /** For those who keep something about a group that is worthless once the user has left it. */
  whenLeft(listener: (groupID: string) => void): void {
    this.listenersToLeaving.push(listener);
  }

  clearLocalGroup(): void {
    this.groups.clear();
    this.leftGroupIDs.clear();
  }

  emitGroupListUpdate(): void {
    const name = EVENT.GROUP_LIST_UPDATED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: this.getLocalGroupList() });
  }

  /** From then on the conversation holds the same record, and sees what changes. */
  updateConversationGroupProfile(groupID: string): void {
    const { conversationStore } = this.core.appStore;
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    const conversation = conversationStore.getConversation(conversationID);
    const groupProfile = this.groups.get(groupID);
    if (!conversation || !groupProfile) return;

    conversation.setProfileCompleted();
    conversationStore.updateConversation(conversationID, { groupProfile });
  }

  private get groups(): Map<string, GroupProfile> {
    return this.core.appStore.groupStore.getGroupMap();
  }

  /** What is held from an earlier stay lacks all that was said in between, and may be of another group with the same ID. */
  private forgetMessages(groupID: string): void {
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    this.core.message.messageHistory.forgetConversation(conversationID);
    const name = EVENT.HISTORY_CLEARED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: [conversationID] });
    this.core.ssoLog.debug("_clearGroupLocalMessage", `groupID:${groupID}`);
  }

  /** The owner's name and the user's own role say the same. Where they differ, the latest news is right. */
  private settleOwnMembership(group: GroupProfile, news: GroupNews): void {
    const { selfInfo } = group;
    selfInfo.userID = this.core.common.getCurrentUserID();
    const isOwner = selfInfo.role === TYPES.GRP_MBR_ROLE_OWNER;
    if (isOwner && (news.selfInfo?.role || !news.ownerID)) {
      group.ownerID = selfInfo.userID;
    } else if (isOwner && news.ownerID !== selfInfo.userID) {
      selfInfo.role = TYPES.GRP_MBR_ROLE_MEMBER;
    } else if (news.ownerID === selfInfo.userID) {
      selfInfo.role = TYPES.GRP_MBR_ROLE_OWNER;
    }
  }
}
