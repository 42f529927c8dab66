import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { oncePerItem } from "../../core/events/once-per-item.ts";
import type { PushedItem } from "../../core/events/inner-event-contents.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { emitReceived, receiveMessages } from "../../messages/receiving/received-news.ts";
import { payloadOf } from "../../payloads.ts";
import { type GroupNoticeEntry, GroupNoticeType, GroupType } from "../../protocol/index.ts";
import { type GroupProfiles, MAX_GROUPS_AT_ONCE } from "../group-profiles.ts";
import type { JoinedGroups } from "../joined-groups.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { GroupSystemNoticeElement } from "./notice-element.ts";
import { createNoticeMessage } from "./notice-message.ts";

/** For other kinds of clients. */
const HIDDEN_NOTICE = 15;

/** Takes in what the service tells the user alone about groups, and keeps the list of groups in line with it. */
export class GroupSystemNotification {
  /** Groups with news that only their profiles tell. */
  private readonly changedGroupIDs = new Set<string>();
  private isRefreshing = false;

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
    private readonly profiles: GroupProfiles,
    private readonly joinedGroups: JoinedGroups,
  ) {}

  start(): void {
    const { message, notificationCenter } = this.core;
    const type = TYPES.MSG_GRP_SYS_NOTICE;
    message.messageFactory.registerElementClass(type, GroupSystemNoticeElement);
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_SYSTEM_NOTIFICATION,
      oncePerItem((item: PushedItem<typeof InnerEventSubType.GROUP_SYSTEM_NOTIFICATION>) =>
        this.onNewGroupSystemNotification(item),
      ),
    );
  }

  private onNewGroupSystemNotification({
    GroupTips: notices,
  }: {
    GroupTips: readonly GroupNoticeEntry[];
  }): void {
    const { messages } = receiveMessages(notices, (notice) =>
      (notice.MsgBody.ReportType as number) === HIDDEN_NOTICE
        ? undefined
        : createNoticeMessage(this.core, notice),
    );
    for (const message of messages) this.takeNotice(message);
    emitReceived(messages);
  }

  private takeNotice(message: ChatMessage): void {
    const groupID = message.to ?? "";
    const { conversationSubType: type } = message;
    const isLive = type === GroupType.GRP_AVCHATROOM;
    const notice = payloadOf(message, TYPES.MSG_GRP_SYS_NOTICE);
    switch (notice?.operationType) {
      case GroupNoticeType.JOINED:
        if (!isLive) this.addGroup(groupID, type);
        break;
      case GroupNoticeType.INVITED:
        // Of a removal before it, whoever was away hears nothing: what the user is in the group may be new.
        this.addGroup(groupID, isLive ? undefined : type, true);
        break;
      case GroupNoticeType.CREATED:
        // On another of the user's devices. Whoever only sees a live group's profile isn't in it, its owner is.
        this.addGroup(groupID, isLive ? type : undefined);
        break;
      case GroupNoticeType.REMOVED:
      case GroupNoticeType.DISMISSED:
      case GroupNoticeType.QUIT:
      case GroupNoticeType.BANNED_FROM_LIVE_GROUP:
        this.removeGroup(groupID, isLive);
        break;
      case GroupNoticeType.REMIND_TYPE_CHANGED:
        this.core.appStore.conversationStore.updateConversation(`${TYPES.CONV_GROUP}${groupID}`, {
          messageRemindType: notice.messageRemindType,
        });
        break;
      default:
    }
  }

  /**
   * With its type known the group is listed at once, before the first news of it come. Its name comes with the profile.
   */
  private addGroup(groupID: string, type?: string, isAlwaysAsked = false): void {
    if (this.groups.hasLocalGroup(groupID) && !isAlwaysAsked) return;

    if (type && !this.groups.hasLocalGroup(groupID)) {
      this.groups.updateLocalGroup([{ groupID, type }]);
      this.groups.emitGroupListUpdate();
    }
    this.changedGroupIDs.add(groupID);
    if (!this.isRefreshing) void this.refreshGroups();
  }

  /** Whoever is taken into many groups at once hears of one after the other: those that come meanwhile share a request. */
  private async refreshGroups(): Promise<void> {
    this.isRefreshing = true;
    while (this.changedGroupIDs.size > 0) {
      const groupIDs = [...this.changedGroupIDs].slice(0, MAX_GROUPS_AT_ONCE);
      for (const groupID of groupIDs) this.changedGroupIDs.delete(groupID);
      try {
        await this.profiles.refresh(groupIDs);
      } catch (error) {
        this.changedGroupIDs.clear();
        this.joinedGroups.refreshSoon();
        this.core.ssoLog.warn("refreshGroups", `${groupIDs.join(",")} ${String(error)}`);
      }
      this.groups.emitGroupListUpdate();
    }
    this.isRefreshing = false;
  }

  private removeGroup(groupID: string, isLive: boolean): void {
    const { conversationStore } = this.core.appStore;
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    if (this.groups.hasLocalGroup(groupID)) {
      this.groups.deleteLocalGroup(groupID);
      this.groups.emitGroupListUpdate();
    }
    if (isLive) conversationStore.deleteConversation(conversationID);
    else conversationStore.setUnreadCount(conversationID, 0);
  }
}
