import type { ChatInstance } from "./chat-instance.ts";
import { ConversationModule } from "./conversations/conversation-module.ts";
import { MessageModule } from "./messages/message-module.ts";
import { UserModule } from "./users/user-module.ts";
import { ApiManager } from "./core/api/api-registry.ts";
import { ChatCore } from "./core/client-hub.ts";
import { ChatChannel } from "./core/connection/channel.ts";
import { VERSION } from "./core/constants/internal-constants.ts";
import { EVENT, InnerEvent } from "./core/events/event-names.ts";
import { builtInPlugins, liteChatInstanceMap } from "./core/created-clients.ts";
import { PluginManager } from "./core/plugin-manager.ts";
import { BusinessCommandTransfer } from "./core/business-commands/business-commands.ts";
import { ConfigCenter } from "./core/cloud-configuration/config-center.ts";
import { ErrorMessage } from "./core/error-text-download/error-text-download.ts";
import { HistoryMessage } from "./messages/history/message-history.ts";
import { SystemStateMonitor } from "./core/system-state/system-state-monitor.ts";
import { UnreadMessageSynchronizer } from "./messages/receiving/unread-sync.ts";
import { DataReport } from "./core/usage-report/usage-report.ts";
import { getServiceSettings } from "./core/packets/service-sites.ts";
import { SSOLogModule } from "./core/report-log/report-log.ts";
import { LoginModule } from "./core/session/login-module.ts";
import {
  getPlatformType,
  IS_WORKER_AVAILABLE,
  isIOSWebView,
  platform,
  USER_AGENT,
} from "./core/utils/platform.ts";
import { WorkflowManager } from "./core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME } from "./core/workflows/workflow-table.ts";

export interface CreateOptions {
  readonly SDKAppID: number | string;
  /** Connect to the test site. */
  readonly testEnv?: boolean;
  /** Text frames only, so that a person can read them. */
  readonly devMode?: boolean;
  readonly unlimitedAVChatRoom?: boolean;
  /** Use the site's address for everybody in place of the application's own. */
  readonly disableIndependentDomain?: boolean;
  readonly oversea?: boolean;
  /** A number here names the user interface in the reports. */
  readonly scene?: string;
  /** A messaging service at an address of its own. */
  readonly proxyServer?: string;
  /** A client that another copy of this program has made. */
  readonly instance?: ChatInstance;
}

/** What a client carries for whoever adopts it. */
interface ClientManagers {
  _workflowManager?: WorkflowManager;
  _pluginManager?: PluginManager;
}

builtInPlugins.push(
  ErrorMessage,
  ConfigCenter,
  UnreadMessageSynchronizer,
  SystemStateMonitor,
  BusinessCommandTransfer,
  HistoryMessage,
  DataReport,
);

/** From the call of `destroy` until the client has ended: on a bad network the logout takes its time. */
let isEnding = false;

ChatCore.ssoLog = new SSOLogModule();
ChatCore.init = startCore;
ChatCore.destroy = endCore;

/** The client of an application: made at the first call, the same at every later one. Null without a valid ID. */
export function create(options: CreateOptions): ChatInstance | null {
  const sdkAppId = Number(options.SDKAppID);
  if (Number.isNaN(sdkAppId)) {
    console.error(
      "Create SDK instance failed. Failed to parse the SDKAppID, please check the arguments",
    );
    return null;
  }
  if (isEnding) endClient();
  const existing = liteChatInstanceMap.get(sdkAppId);
  if (existing) return existing;

  const [otherAppId] = liteChatInstanceMap.keys();
  if (otherAppId !== undefined) {
    console.error(`Destroy the client of application ${otherAppId} before creating another one.`);
    return null;
  }

  const client = options.instance ? adoptClient(options.instance) : createClient(options, sdkAppId);
  liteChatInstanceMap.set(sdkAppId, client);
  return client;
}

function createClient(options: CreateOptions, sdkAppId: number): ChatInstance {
  const instanceId = createInstanceId();
  const fileAddress = options.proxyServer ? "" : getServiceSettings().fileAddress;
  ChatCore.init({
    sdkAppId,
    instanceId,
    testEnv: options.testEnv ?? false,
    devMode: options.devMode ?? false,
    unlimitedAVChatRoom: options.unlimitedAVChatRoom ?? false,
    disableIndependentDomain: options.disableIndependentDomain ?? false,
    scene: options.scene ?? "",
    oversea: options.oversea ?? false,
    version: VERSION,
    proxyServer: options.proxyServer ?? "",
    fileDownloadProxy: fileAddress,
    fileUploadProxy: fileAddress,
  });

  const registry = ApiManager.getInstance();
  const workflowManager = WorkflowManager.getInstance();
  const pluginManager = PluginManager.getInstance();
  // Not when a client ends: whoever still holds it may go on asking whether it is ready.
  registry.reset();
  registry.addPlainOperations({
    destroy,
    use: (plugins) => pluginManager.installExternalPlugin(plugins),
  });
  workflowManager.init();
  // First: its handler of "sendMessage" has to be asked before those of the plug-ins.
  ChatCore.message = new MessageModule();
  ChatCore.user = new UserModule();
  ChatCore.login = new LoginModule();
  ChatCore.conversation = new ConversationModule();
  pluginManager.installBuiltInPlugin(builtInPlugins);

  ChatCore.ssoLog.info(
    "sdkConstruct",
    [
      `instanceID:${instanceId}`,
      `SDKAppID:${options.SDKAppID}`,
      `platform:${platform}`,
      `host:${getPlatformType()}`,
      `isIOSWebView:${isIOSWebView()}`,
      `workerAvailable:${IS_WORKER_AVAILABLE}`,
      `UserAgent:${USER_AGENT}`,
    ].join(" "),
  );
  const managers: ClientManagers = {
    _workflowManager: workflowManager,
    _pluginManager: pluginManager,
  };
  return Object.assign(registry.getApiMap(), managers);
}

function adoptClient(client: ChatInstance & ClientManagers): ChatInstance {
  if (client._workflowManager) WorkflowManager.setInstance(client._workflowManager);
  client._pluginManager?.installBuiltInPlugin(builtInPlugins);
  if (client.isReady()) {
    void WorkflowManager.getInstance().executeWorkflow(WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN);
  }
  return client;
}

function startCore(instance: Parameters<ChatCore["init"]>[0]): void {
  ChatCore.store.set("instance", instance);
  ChatCore.ssoLog.init();
  ChatCore.channel = new ChatChannel();
  ChatCore.channel.init();
}

function endCore(): void {
  ChatCore.channel.dispose();
  ChatCore.store.clear();
  // No module takes back its tasks by itself.
  ChatCore.taskScheduler.dispose();
}

async function destroy(): Promise<void> {
  const { channel, store } = ChatCore;
  isEnding = true;
  try {
    if (store.get("login")?.isLoggedIn) await ApiManager.getInstance().getApiMap().logout();
  } catch (error) {
    console.debug("destroy error:", error);
  }
  // Whoever has created another client in the meantime has ended this one.
  if (isEnding && channel === ChatCore.channel) endClient();
}

function endClient(): void {
  isEnding = false;
  const { notificationCenter, store } = ChatCore;
  if (store.get("login")?.isLoggedIn) ChatCore.login.loginAction.handleLogoutCompleted();
  notificationCenter.emitInnerEvent(InnerEvent.DESTROY);
  const SDKAppID = store.get("instance")?.sdkAppId;
  notificationCenter.emitOuterEvent(EVENT.SDK_DESTROY, { SDKAppID });

  liteChatInstanceMap.clear();
  PluginManager.getInstance().clear();
  WorkflowManager.getInstance().destroy();
  ChatCore.ssoLog.reset();
  ChatCore.destroy();
  // All modules and plug-ins let go here: none of them takes back its listeners by itself.
  notificationCenter.forgetClient();
}

function createInstanceId(): string {
  const groups = Array.from({ length: 8 }, () => Math.floor(Math.random() * 0x10000));
  return groups.map((group) => group.toString(16).padStart(4, "0")).join("");
}
