import { QEPChatEngine, QEPConversationService, QEPStore } from "#chat-engine";
import { translate } from "#QEPKit";

import { settings } from "../settings.ts";
import { isMessageNeedNotification, type ReceivedMessage } from "./alertable-message.ts";
import { describeCall, isCallMessage, type CallNotice } from "./call-notice.ts";
import { showSystemNotice } from "./system-notice.ts";

export interface NotificationConfiguration {
  /** Whether notices say who has written what. */
  showPreviews: boolean;
  allowNotifications: boolean;
  notificationTitle: string;
  notificationIcon: string;
}

const { TYPES } = QEPChatEngine.getInstance();

/** What stands for a message without a text of its own. */
const messageTypeTexts = new Map<string, string>([
  [TYPES.MSG_CUSTOM, "QEPChat.自定义"],
  [TYPES.MSG_IMAGE, "QEPChat.图片"],
  [TYPES.MSG_AUDIO, "QEPChat.语音"],
  [TYPES.MSG_VIDEO, "QEPChat.视频"],
  [TYPES.MSG_FILE, "QEPChat.文件"],
  [TYPES.MSG_FACE, "QEPChat.表情"],
  [TYPES.MSG_MERGER, "QEPChat.聊天记录"],
  [TYPES.MSG_LOCATION, "QEPChat.位置"],
]);

/** Tells the user of messages and calls through the system. */
export class NotificationManager {
  private static instance: NotificationManager | undefined;

  private readonly configuration: NotificationConfiguration;

  private constructor(configuration: Partial<NotificationConfiguration> = {}) {
    this.configuration = {
      showPreviews: true,
      allowNotifications: true,
      notificationTitle: translate("QEPChat.Quelmar Cloud IM"),
      notificationIcon: settings.notificationIcon,
      ...configuration,
    };
  }

  /** Only the first call's configuration counts. */
  static getInstance(configuration?: Partial<NotificationConfiguration>): NotificationManager {
    return (this.instance ??= new NotificationManager(configuration));
  }

  setNotificationConfiguration(configuration: Partial<NotificationConfiguration>): void {
    Object.assign(this.configuration, configuration);
  }

  /** Shows a notice when the user wants one and is not looking at the message. */
  async notify(message: ReceivedMessage): Promise<void> {
    const isPermitted = await this.requestNotificationPermission();
    if (!isPermitted || !this.configuration.allowNotifications) return;
    if (isMessageNeedNotification(message)) await this.handleNotification(message);
  }

  checkNotificationAbility(): boolean {
    return "Notification" in window;
  }

  /** Asks again each time until the user has decided. */
  async requestNotificationPermission(): Promise<boolean> {
    if (!this.checkNotificationAbility()) {
      console.error("The browser does not support notifications.");
      return false;
    }
    if (Notification.permission === "granted") return true;

    try {
      return (await Notification.requestPermission()) === "granted";
    } catch {
      return false;
    }
  }

  async handleNotification(message: ReceivedMessage): Promise<void> {
    const { notificationTitle, notificationIcon } = this.configuration;
    const isCall = this.getNotificationType(message) === "call";
    const call = isCall ? this.getCallNotificationInfo(message) : undefined;
    const notice = {
      title: notificationTitle,
      options: {
        icon: notificationIcon,
        badge: notificationIcon,
        body: call ? call.content : await this.getChatNotificationContent(message),
        requireInteraction: call !== undefined && !call.callEnd,
      },
      conversationID: message.conversationID ?? "",
    };
    await showSystemNotice(notice, openConversation);
  }

  getNotificationType(message: ReceivedMessage): "call" | "chat" {
    return isCallMessage(message) ? "call" : "chat";
  }

  getCallNotificationInfo(message: ReceivedMessage): CallNotice {
    return describeCall(message, this.configuration.showPreviews);
  }

  async getChatNotificationContent(message: ReceivedMessage): Promise<string> {
    if (!message.ID || !message.type) return "";
    if (this.configuration.showPreviews) {
      const title = await this.getChatNotificationContentTitle(message);
      return title + this.getChatNotificationContentText(message);
    }

    const count = QEPStore.getInstance().getData("conversation", "totalUnreadCount");
    return `${translate("QEPChat.您有")} ${count} ${translate("QEPChat.条新消息")}`;
  }

  async getChatNotificationContentTitle(message: ReceivedMessage): Promise<string> {
    switch (message.conversationType) {
      case TYPES.CONV_C2C:
        return `${message.nick || message.from}: `;
      case TYPES.CONV_GROUP:
        return `${await findGroupName(message.conversationID ?? "")}: `;
      case TYPES.CONV_SYSTEM:
        return `${translate("QEPChat.系统消息")}: `;
      default:
        return "";
    }
  }

  getChatNotificationContentText({ type, payload }: ReceivedMessage): string {
    if (type === TYPES.MSG_TEXT) return (payload as { readonly text: string }).text;

    const key = messageTypeTexts.get(type);
    return key ? translate(key) : "";
  }
}

async function findGroupName(conversationID: string): Promise<string> {
  const conversations = QEPConversationService.getInstance();
  const conversation = await conversations.getConversationModel(conversationID);
  return conversation?.groupProfile?.name || conversationID;
}

async function openConversation(conversationID: string): Promise<void> {
  // Nobody can chat with the system.
  if (conversationID.startsWith(TYPES.CONV_SYSTEM)) return;

  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
  } catch (error) {
    console.warn("The conversation of a notice could not be opened.", error);
  }
}
