/*
 * Turns notices of revoked messages, from pushes and from the sync after a reconnection, into one
 * event for the application. One-to-one and group notices differ in their fields, but both take
 * the same path: revokeLocally is called for the entries, the revokers get their names, and then
 * the application is told.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import { oncePerItem } from "../core/events/once-per-item.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isCommunity } from "../core/shared/conversation-ids.ts";
import type { RevokedMessage } from "../core/stores/conversation-store.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type {
  Flag,
  RevokedC2cMessage,
  RevokedC2cMessagePush,
  RevokedGroupMessagePush,
} from "../protocol/index.ts";
import { nameRevokers, revokeLocally } from "./revoked-messages.ts";

type GroupNotice = RevokedGroupMessagePush["GroupTips"][0];

export function installRevokeNotices(core: PluginCore): void {
  new RevokeNotices(core).listen();
}

/** Hears of messages that were revoked elsewhere, and tells the application. */
class RevokeNotices {
  constructor(private readonly core: PluginCore) {}

  listen(): void {
    const { notificationCenter, helper } = this.core;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.C2C_REVOKED_MESSAGE,
      oncePerItem((item: RevokedC2cMessagePush) => this.handleOneToOnePush(item)),
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_MESSAGE_REVOKED,
      oncePerItem((item: RevokedGroupMessagePush) => this.handleGroupPush(item)),
    );
    // This step takes the list that the unread sync collected. The false overrides the entries'
    // own unread flag, and a missing result counts as an empty list.
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.HANDLE_C2C_REVOKED_MESSAGE_FROM_SYNC_UNREAD,
      ({ result }) => this.tellOneToOne(result?.revokedMessageList ?? [], false),
    );
  }

  private handleOneToOnePush({ C2cNotifyMsgArray: notices }: RevokedC2cMessagePush): void {
    for (const { WithdrawC2cMsgNotify: notice } of notices) {
      // Not awaited, so notices of one push are told independently, each as soon as its names are
      // there.
      if (notice) void this.tellOneToOne(notice.C2cWithdrawInfoArray);
    }
  }

  /**
   * Without isUnread the flag of each entry decides.
   */
  private async tellOneToOne(
    entries: readonly RevokedC2cMessage[],
    isUnread?: boolean,
  ): Promise<void> {
    // The conversation is named after the other side: a message from the current user to bob and
    // one from bob to the user both belong to bob's conversation. An empty Reason gives way to
    // Revoke_Reason.
    const revoked = entries.map(({ From_Account: from, To_Account: to, ...entry }) =>
      revokeLocally(this.core, {
        conversationID: `${TYPES.CONV_C2C}${from === this.core.common.getCurrentUserID() ? to : from}`,
        from,
        sequence: entry.MsgSeq,
        random: entry.MsgRand,
        time: entry.MsgTimeStamp,
        revoker: entry.RevokerInfo.Revoker_Account,
        reason: entry.RevokerInfo.Reason || entry.RevokerInfo.Revoke_Reason,
        isUnread: isUnread ?? readFlag(entry.IsUnread),
      }),
    );
    // The application is told just once, so the names have to be there first.
    await nameRevokers(this.core, revoked);
    this.tell(revoked);
  }

  private handleGroupPush({ GroupTips: notices }: RevokedGroupMessagePush): void {
    for (const notice of notices) {
      // Group tips without this array are passed over.
      if (Array.isArray(notice.MsgBody.GroupWithdrawInfoArray)) void this.tellOfGroup(notice);
    }
  }

  private async tellOfGroup({ GroupInfo: group, RevokerInfo, MsgBody }: GroupNotice) {
    // A topic has a conversation of its own, and an empty TopicId falls back to the group. The
    // revoker in the entry goes before the one in the notice, and with neither it is an empty
    // string.
    const revoked = MsgBody.GroupWithdrawInfoArray.map((entry) =>
      revokeLocally(this.core, {
        conversationID: `${TYPES.CONV_GROUP}${entry.TopicId || entry.GroupId}`,
        sequence: entry.MsgSeq,
        random: entry.Random,
        tinyID: entry.TinyId,
        clientTime: entry.MsgClientTime,
        revoker: entry.RevokerInfo?.Revoker_Account ?? RevokerInfo?.Revoker_Account ?? "",
        reason: entry.RevokerInfo?.Reason ?? RevokerInfo?.Reason,
        isUnread: readFlag(entry.IsUnread),
      }),
    );
    // In communities and topics the notice itself brings nick and avatar, so they are put on all
    // its messages and nameRevokers is not needed.
    if (group && (isCommunity({ groupID: group.GroupId }) || group.TopicId)) {
      const { From_AccountNick: nick = "", From_AccountHeadurl: avatar = "" } = group;
      for (const message of revoked) {
        message.revokerInfo = { userID: message.revoker ?? "", nick, avatar };
      }
    } else await nameRevokers(this.core, revoked);
    this.tell(revoked);
  }

  private tell(data: readonly RevokedMessage[]): void {
    // A sync without revoked messages ends here, without an event.
    if (data.length === 0) return;

    const name = EVENT.MESSAGE_REVOKED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }
}

/**
 * Keeps an absent flag apart from a negative one: 1 gives true, 0 gives false, and undefined stays
 * undefined.
 */
function readFlag(flag: Flag | undefined): boolean | undefined {
  return flag === undefined ? undefined : flag === 1;
}
