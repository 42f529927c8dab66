/*
 * Takes in group tips on two ways: as they are pushed, and in bulk when the connection is back
 * after a break. A pushed batch runs through a workflow whose first step makes messages, updates
 * groups and may open conversations, and whose other step emits the messages. Both ways end in
 * `updateGroup`, which reads from a tip what it changes and writes that to the local group. They
 * share the map of newest numbers: pushes fill it, and recovery compares with it so that an old
 * tip does not undo a newer one.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { oncePerItem } from "../../core/events/once-per-item.ts";
import type { PushedItem } from "../../core/events/inner-event-contents.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { buildLastMessage } from "../../core/shared/last-message.ts";
import type { StepInput } from "../../core/workflows/workflow-contents.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { createGroupMessage, readRecords } from "../../messages/receiving/received-message.ts";
import { emitReceived, receiveMessages } from "../../messages/receiving/received-news.ts";
import { type GroupTipContent, payloadOf } from "../../payloads.ts";
import {
  type GroupMessageRecord,
  type GroupTipEntry,
  GroupTipRole,
  PushEvent,
} from "../../protocol/index.ts";
import type { GroupNews } from "../group-profile.ts";
import type { JoinedGroups } from "../joined-groups.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { GroupTipElement } from "./tip-element.ts";

type TipsPush = PushedItem<typeof InnerEventSubType.GROUP_TIPS_NOTIFICATION>;

const { RECEIVE_GROUP_TIPS_NOTIFICATION, SYNC_SERVER_INFO_AFTER_RE_ONLINE } = WORKFLOW_NAME;
const { HANDLE_GROUP_TIPS_NOTIFICATION, EMIT_GROUP_TIPS_EVENT, GROUP_TIPS_RECOVER } = WORKFLOW_STEP;
const { JOINED, QUITTED, KICKED, ADMIN_SET, ADMIN_CANCELED, GROUP_PROFILE_UPDATED } =
  TYPES.GROUP_TIPS_OPERATION_TYPE;

/** Takes in what the service tells all members of a group: who came and went, who decides, what has changed. */
export class GroupTipsNotification {
  /** Of each group the number of the newest tip that was pushed. */
  private readonly newestSequences = new Map<string, number>();

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
    private readonly joinedGroups: JoinedGroups,
  ) {}

  start(): void {
    const { common, helper, message, notificationCenter } = this.core;
    message.messageFactory.registerElementClass(TYPES.MSG_GRP_TIP, GroupTipElement);
    // A later group may take the same ID and count from a low number again. With the old number
    // kept, its recovered tips would look outdated.
    this.groups.whenLeft((groupID) => this.newestSequences.delete(groupID));
    helper.registerWorkflowStep(
      RECEIVE_GROUP_TIPS_NOTIFICATION,
      HANDLE_GROUP_TIPS_NOTIFICATION,
      this.onNewGroupTips,
      this,
    );
    // Takes the messages from the result of the handling step. Where that step left none, an empty
    // list is emitted.
    helper.registerWorkflowStep(
      RECEIVE_GROUP_TIPS_NOTIFICATION,
      EMIT_GROUP_TIPS_EVENT,
      ({ result }) => emitReceived(result[HANDLE_GROUP_TIPS_NOTIFICATION]?.messageList ?? []),
    );
    helper.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      GROUP_TIPS_RECOVER,
      this.handleRecoveredTips,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_TIPS_NOTIFICATION,
      oncePerItem((item: TipsPush) => {
        void common.workflowManager.executeWorkflow(RECEIVE_GROUP_TIPS_NOTIFICATION, item);
      }),
    );
  }

  private onNewGroupTips({ data }: { data: TipsPush }) {
    const { messages: messageList, conversationUpdateFieldList } = receiveMessages(
      data.GroupTips,
      (tip) => this.createMessage(tip, data.Event),
    );
    for (const message of messageList) {
      // Only tips that are kept count towards the newest number. One that is for this moment alone
      // may have to open the conversation instead, as it adds nothing unread.
      if (message._onlineOnlyFlag) this.openConversation(message, conversationUpdateFieldList);
      else this.newestSequences.set(message.to ?? "", message.sequence);
      this.updateGroup(message);
    }
    // The emitting step reads this result. The list of updates is the same array that
    // `openConversation` has pushed to, so what it added is included.
    return { messageList, conversationUpdateFieldList };
  }

  /**
   * The messages are there already. Whoever was away needs to know what has come of it all. Where newer tips were pushed
   * meanwhile, only the service can tell.
   */
  private handleRecoveredTips({
    result,
  }: StepInput<"sync-server-info-after-re-online", "group-tips-recover">): void {
    // In rising order the later of two changes wins: numbers 7 and 5 are applied as 5, then 7. The
    // sorting makes a new array and leaves the workflow's result as it was.
    const tips = result?.groupTipList.toSorted((one, other) => one.MsgSeq - other.MsgSeq);
    // Either sign is enough: the recovered tips have gaps, or the group list was already known to
    // be behind.
    let isOutdated = result?.areTipsMissing || this.joinedGroups.isOutdated;
    readRecords(tips, (tip) => {
      // With 103 as the newest pushed number, a recovered 102 is passed over and a refresh is
      // asked for instead. An equal number is still applied, and a group without pushed tips
      // counts from 0, so all of its tips are.
      if (tip.MsgSeq < (this.newestSequences.get(tip.ToGroupId) ?? 0)) isOutdated = true;
      else this.updateGroup(createGroupMessage(tip));
    });
    if (isOutdated) this.joinedGroups.refreshSoon();
  }

  /** Changed attributes and counters come the same way and are no messages. */
  private createMessage(tip: GroupTipEntry, event: TipsPush["Event"]): ChatMessage | undefined {
    const { MsgGroupNewInfo: changes, GroupCounterInfo: counters } = tip.MsgBody;
    if (changes?.GroupAttrOption || counters) return undefined;
    const isForeign = !this.groups.hasLocalGroup(tip.GroupInfo.GroupId);
    // As long as the list of groups is still being fetched, an unknown ID may yet prove to be one
    // of the user's groups, so the tip is kept. Once the list is complete, it is dropped.
    if (isForeign && this.joinedGroups.isSyncCompleted) return undefined;

    // The event is set to that of an ordinary tip whichever event the push had. The flag below
    // keeps the difference that is lost here. The copy leaves the pushed tip unchanged.
    const record = { ...tip, Event: PushEvent.GROUP_TIP } as GroupMessageRecord;
    const message = createGroupMessage(record);
    if (event === PushEvent.ONLINE_GROUP_TIP) message._onlineOnlyFlag = true;
    return message;
  }

  /** What is kept nowhere is not unread either, but the group's conversation begins with it. */
  private openConversation(
    message: ChatMessage,
    updates: ReturnType<typeof receiveMessages>["conversationUpdateFieldList"],
  ): void {
    const { conversationID, conversationType: type, conversationSubType: subType } = message;
    // A conversation that exists is left alone, so its unread count is not set back to 0 by the
    // update below.
    if (!conversationID || this.core.appStore.conversationStore.getConversation(conversationID)) {
      return;
    }
    const lastMessage = buildLastMessage(message);
    // Pushed to the caller's array rather than written to the store, so it travels with the other
    // updates of the batch.
    updates.push({ conversationID, type, subType, unreadCount: 0, lastMessage });
  }

  private updateGroup(message: ChatMessage): void {
    const groupID = message.to ?? "";
    const group = this.groups.getLocalGroup(groupID);
    const tip = payloadOf(message, TYPES.MSG_GRP_TIP);
    // Any of three things ends it here: the group is not listed, the message has no tip payload,
    // or the tip changes nothing that is kept of a group.
    const news = group && tip && readNews(tip, this.core.common.getCurrentUserID());
    if (!news) return;

    // The application hears of it also when a profile that was asked for has brought it already.
    this.groups.updateLocalGroup([{ groupID, ...news }]);
    this.groups.emitGroupListUpdate();
    this.groups.updateConversationGroupProfile(groupID);
  }
}

/** What a tip changes of the group, and of the user in it. */
function readNews(
  tip: Readonly<Partial<GroupTipContent>>,
  ownUserID: string,
): Omit<GroupNews, "groupID"> | undefined {
  switch (tip.operationType) {
    case JOINED:
    case QUITTED:
    case KICKED:
      // Without a count there is no news at all, so the known number is not replaced by undefined.
      return tip.memberCount === undefined ? undefined : { memberCount: tip.memberCount };
    case ADMIN_SET:
    case ADMIN_CANCELED: {
      // The tip goes to all members, but only the user's own role is kept here. Others who are
      // named change nothing.
      if (!tip.userIDList?.includes(ownUserID)) return undefined;
      const isAdmin = tip.operationType === ADMIN_SET;
      return {
        selfInfo: { role: isAdmin ? TYPES.GRP_MBR_ROLE_ADMIN : TYPES.GRP_MBR_ROLE_MEMBER },
      };
    }
    case GROUP_PROFILE_UPDATED: {
      // The group calls its name `name`, the tip `groupName`; the remaining changes go through
      // under the names they have.
      const { groupName: name, ...changes } = tip.newGroupProfile ?? {};
      const { userID, role } = tip.operatorInfo ?? {};
      // The role in the tip is the operator's, so it says something about the user only if he is
      // the operator. If Ann hands her group to Ben and her role comes as 200, she is a member
      // from then on. In a tip from someone else `selfInfo` stays empty.
      return { name, ...changes, selfInfo: userID === ownUserID ? { role: readRole(role) } : {} };
    }
    default:
      return undefined;
  }
}

/** Whoever hands a group over learns here what he is from now on. */
function readRole(role: number | undefined) {
  // An unknown role stays undefined and is not taken for that of a member, as other numbers are
  // below.
  if (role === undefined) return undefined;
  if (role === GroupTipRole.OWNER) return TYPES.GRP_MBR_ROLE_OWNER;
  return role === GroupTipRole.ADMIN ? TYPES.GRP_MBR_ROLE_ADMIN : TYPES.GRP_MBR_ROLE_MEMBER;
}
