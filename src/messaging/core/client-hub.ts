import type { ConversationModule } from "../conversations/conversation-module.ts";
import type { MessageModule } from "../messages/message-module.ts";
import type { UserModule } from "../users/user-module.ts";
import type { ChatChannel } from "./connection/channel.ts";
import { NotificationCenter } from "./events/notification-center.ts";
import type { SSOLogModule } from "./report-log/report-log.ts";
import type { LoginModule } from "./session/login-module.ts";
import { ConversationStore } from "./stores/conversation-store.ts";
import { GroupStore } from "./stores/group-store.ts";
import { MessageStore } from "./stores/message-store.ts";
import { CoreStore } from "./stores/record-store.ts";
import { UserStore } from "./stores/user-store.ts";
import { TaskScheduler } from "./timing/task-scheduler.ts";
import { TimeManager } from "./timing/server-time.ts";

const notificationCenter = new NotificationCenter();
const store = new CoreStore();

/**
 * What all modules of the client share, one set for the life of the program. The state that needs
 * nothing else is made here; the services from `channel` on are put in by whoever creates the client.
 */
export const ChatCore = {
  notificationCenter,
  store,
  appStore: {
    conversationStore: new ConversationStore(notificationCenter, store),
    messageStore: new MessageStore(notificationCenter),
    groupStore: new GroupStore(),
    userStore: new UserStore(),
  },
  taskScheduler: new TaskScheduler(),
  timeManager: new TimeManager(),
} as ChatCore;

export interface ChatCore {
  /** Starts for a client: it connects at once, before anybody logs in. */
  init: (instance: NonNullable<ReturnType<typeof store.get<"instance">>>) => void;
  destroy: () => void;
  readonly notificationCenter: NotificationCenter;
  readonly store: CoreStore;
  readonly appStore: AppStore;
  readonly taskScheduler: TaskScheduler;
  readonly timeManager: TimeManager;
  ssoLog: SSOLogModule;
  channel: ChatChannel;
  message: MessageModule;
  user: UserModule;
  login: LoginModule;
  conversation: ConversationModule;
}

interface AppStore {
  readonly conversationStore: ConversationStore;
  readonly messageStore: MessageStore;
  readonly groupStore: GroupStore;
  readonly userStore: UserStore;
}
