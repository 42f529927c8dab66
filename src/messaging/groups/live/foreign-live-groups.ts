/*
 * Follows a live group with a polling key that the caller supplies, without a request to join.
 * Starting clears away an earlier polling, adds the group to the shared `LiveGroups`, then fetches
 * older messages and begins polling side by side. Stopping resets the group there; this class
 * keeps no state of its own.
 */
import type { PluginCore } from "../../core/plugin-services.ts";
import { GroupType } from "../../protocol/index.ts";
import type { LiveGroups } from "./live-groups.ts";

interface PollingOptions {
  readonly groupID: string;
  readonly longPollingKey: string;
  readonly longPollingSequence?: number;
}

/** Live groups that somebody else has joined for the user: the application brings the key to their messages. */
export class ForeignLiveGroups {
  constructor(
    private readonly core: PluginCore,
    private readonly liveGroups: LiveGroups,
  ) {}

  startMessageLongPolling({ groupID, longPollingKey, longPollingSequence = 1 }: PollingOptions) {
    const { core, liveGroups } = this;
    if (!longPollingKey) {
      const text = "LiveHandler.startMessageLongPolling longPollingKey is empty.";
      core.ssoLog.warn("startMessageLongPolling", text);
      // An empty key is logged and answered with an empty object, not an error, and a polling
      // under way goes on.
      return {};
    }

    if (liveGroups.hasPolling(groupID)) this.stopMessageLongPolling({ groupID });
    const [present] = liveGroups.recordsOfType(GroupType.GRP_LIVE);
    // One such group at a time, unless the application may have more: with A followed, starting B
    // stops A first.
    if (present && !core.common.isUnlimitedAVChatRoom()) this.stopMessageLongPolling(present);

    const group = { groupID, type: GroupType.GRP_LIVE };
    liveGroups.add(group);
    // Not awaited, so polling doesn't wait for the history. Errors are caught inside, so none is
    // left unhandled.
    void this.fetchHistory(groupID, longPollingKey, longPollingSequence);
    const startSequence = longPollingSequence;
    return liveGroups.startMessageLongPolling({ group, longPollingKey, startSequence });
  }

  stopMessageLongPolling({ groupID }: { readonly groupID: string }): { groupID: string } {
    this.liveGroups.reset(groupID);
    return { groupID };
  }

  /** What comes twice, by this and by polling, is told once. */
  private async fetchHistory(groupID: string, key: string, sequence: number): Promise<void> {
    try {
      const { RspMsgList: messages = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_huge_group_msg",
        data: { GroupId: groupID, LongPollingKey: key, PullPreSeq: sequence },
      });
      if (messages.length > 0) this.liveGroups.handleMessages(groupID, messages, true);
    } catch (error) {
      this.core.ssoLog.debug("_getLiveHistoryMessages", String((error as Error).message));
    }
  }
}
