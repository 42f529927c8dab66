/*
 * Turns the notices that are pushed to this user alone into messages of the system conversation,
 * and brings groups and conversations in line with them. Nothing happens until `start` has
 * subscribed to the push. From then on a batch is made into messages first, each message is
 * applied to the groups, and the application hears of the batch last. Taking a group away is done
 * within that pass, while adding one goes on behind it, since the profile has to be asked for.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { oncePerItem } from "../../core/events/once-per-item.ts";
import type { PushedItem } from "../../core/events/inner-event-contents.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { emitReceived, receiveMessages } from "../../messages/receiving/received-news.ts";
import { payloadOf } from "../../payloads.ts";
import { type GroupNoticeEntry, GroupNoticeType, GroupType } from "../../protocol/index.ts";
import type { GroupNews } from "../group-profile.ts";
import type { GroupProfiles } from "../group-profiles.ts";
import type { JoinedGroups } from "../joined-groups.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { GroupSystemNoticeElement } from "./notice-element.ts";
import { createNoticeMessage } from "./notice-message.ts";

/** For other kinds of clients. */
const HIDDEN_NOTICE = 15;

/** Takes in what the service tells the user alone about groups, and keeps the list of groups in line with it. */
export class GroupSystemNotification {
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
    // A notice answered with undefined yields no message, so it neither changes a group nor
    // reaches the application.
    const { messages } = receiveMessages(notices, (notice) =>
      (notice.MsgBody.ReportType as number) === HIDDEN_NOTICE
        ? undefined
        : createNoticeMessage(this.core, notice),
    );
    // The groups change before the messages go out. `addGroup` runs without a pause up to its
    // request, so a group of known type is already listed when a listener is told of the notice.
    for (const message of messages) this.takeNotice(message);
    emitReceived(messages);
  }

  private takeNotice(message: ChatMessage): void {
    const groupID = message.to ?? "";
    const { conversationSubType: type } = message;
    const isLive = type === GroupType.GRP_AVCHATROOM;
    const notice = payloadOf(message, TYPES.MSG_GRP_SYS_NOTICE);
    const name = notice?.groupProfile?.groupName;
    switch (notice?.operationType) {
      case GroupNoticeType.JOINED:
        if (!isLive) void this.addGroup({ groupID, name, type });
        break;
      case GroupNoticeType.INVITED:
        // For a live group the type is held back, which keeps `addGroup` from listing it at once;
        // only the profile is asked for.
        void this.addGroup({ groupID, name, type: isLive ? undefined : type });
        break;
      case GroupNoticeType.CREATED:
        // On another of the user's devices.
        void this.addGroup({ groupID, name, type });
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

  /** With its type known the group is listed at once, before the first news of it come. The profile tells the rest. */
  private async addGroup(news: GroupNews): Promise<void> {
    const { groupID, type } = news;
    // A second notice about a listed group ends here, with no request and no further list event.
    if (this.groups.hasLocalGroup(groupID)) return;

    if (type) {
      this.groups.updateLocalGroup([news]);
      this.groups.emitGroupListUpdate();
    }
    // The callers don't wait for this promise, so a failure has to be handled here. The group
    // stays listed if its type was known, and a refresh of the whole list makes up for the
    // profile.
    try {
      await this.profiles.getGroupProfile({ groupID });
      this.groups.emitGroupListUpdate();
    } catch (error) {
      this.joinedGroups.refreshSoon();
      this.core.ssoLog.warn("getGroupProfile", `groupID:${groupID} ${String(error)}`);
    }
  }

  private removeGroup(groupID: string, isLive: boolean): void {
    const { conversationStore } = this.core.appStore;
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    // Read before the deletion, which would make the answer false in every case. The deletion
    // itself also runs for a group that was not listed, but then no list event follows.
    const wasListed = this.groups.hasLocalGroup(groupID);
    this.groups.deleteLocalGroup(groupID);
    if (wasListed) this.groups.emitGroupListUpdate();
    // A live group takes its conversation with it. Another group leaves its conversation behind
    // with nothing unread: after a removal from "choir", `GROUPchoir` stands at 0.
    if (isLive) conversationStore.deleteConversation(conversationID);
    else conversationStore.setUnreadCount(conversationID, 0);
  }
}
