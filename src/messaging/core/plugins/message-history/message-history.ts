/*
 * Connects message history to a client through a query object and a recovery object, both made
 * when the plug-in is installed. The queries answer calls that the page makes by API name. The
 * recovery is driven by the client: a lost socket makes it update its sequence map, and two steps
 * of the workflow after coming online again call its sync methods. A log-out resets it, and
 * destruction also takes back the subscriptions.
 */
import type { PluginCore } from "../../plugin-services.ts";
import { HistoryMessageQuery } from "./history-queries.ts";
import { HistoryMessageRecovery } from "./history-recovery.ts";

/** Answers for what was said before: page by page when asked, and by itself after an interruption. */
class MessageHistoryPlugin {
  readonly name = "HistoryMessage";

  private core!: PluginCore;
  private recovery!: HistoryMessageRecovery;

  install(core: PluginCore): void {
    this.core = core;
    this.recovery = new HistoryMessageRecovery(core);
    const queries = new HistoryMessageQuery(core);
    // The three operations share one query object, so whatever state it holds is common to them.
    for (const apiName of ["getMessageList", "getMessageListHopping", "clearHistoryMessage"]) {
      core.helper.registerApi({ apiName, context: queries });
    }

    const { SYNC_SERVER_INFO_AFTER_RE_ONLINE } = core.constants.WORKFLOW_NAME;
    const { HISTORY_MESSAGE_RECOVER, C2C_HISTORY_MESSAGE_RECOVER } = core.constants.WORKFLOW_STEP;
    // The sync methods are handed over without their object, so the recovery goes along as the
    // context to call them on. The same holds for the step below.
    core.helper.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      HISTORY_MESSAGE_RECOVER,
      this.recovery._syncGroupOfflineMessage,
      this.recovery,
    );
    core.helper.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      C2C_HISTORY_MESSAGE_RECOVER,
      this.recovery._syncC2COfflineMessage,
      this.recovery,
    );

    const { notificationCenter, InnerEvent } = core;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.SOCKET_DISCONNECTED,
      this.handleDisconnect,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.dispose, this);
  }

  private handleDisconnect(): void {
    this.recovery._updateLastMessageSequenceMapOnDisconnect();
  }

  private reset(): void {
    this.recovery.reset();
  }

  private dispose(): void {
    const { notificationCenter, InnerEvent } = this.core;
    // Names the same event, method and object as the subscription in install.
    notificationCenter.unSubscribeInnerEvent(
      InnerEvent.SOCKET_DISCONNECTED,
      this.handleDisconnect,
      this,
    );
    notificationCenter.unSubscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.unSubscribeInnerEvent(InnerEvent.DESTROY, this.dispose, this);
    this.reset();
  }
}

export const HistoryMessage = new MessageHistoryPlugin();
