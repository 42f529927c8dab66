/*
 * Turns a received message or call into a notice of the system. `notify` is the guarded way in: it
 * settles the permission, then the app's own switch, then whether the message deserves a notice,
 * and passes on to `handleNotification`. That composes title, body and subject and hands them to
 * `showSystemNotice`, with `openConversation` to answer a click. One shared instance holds the
 * configuration, which is read as a notice is made, so a change applies from the next notice on.
 * Calling `handleNotification` directly skips the checks.
 */
import {
  isCallMessage,
  messageKindOf,
  payloadOf,
  QEPChatEngine,
  QEPConversationService,
  QEPStore,
} from "#chat-engine";

import { translate } from "../languages/translate.ts";
import { settings } from "../settings.ts";
import { isMessageNeedNotification, type ReceivedMessage } from "./alertable-message.ts";
import { describeCall, type CallNotice } from "./call-notice.ts";
import { showSystemNotice } from "./system-notice.ts";

export interface NotificationConfiguration {
  /** Whether notices say who has written what. */
  showPreviews: boolean;
  /**
   * Looked at by `notify` after the permission, so switching it off doesn't keep the browser from
   * asking.
   */
  allowNotifications: boolean;
  /**
   * The same for chats and calls. Who has written stands in the body.
   */
  notificationTitle: string;
  notificationIcon: string;
}

const { TYPES } = QEPChatEngine.getInstance();

/** Tells the user of messages and calls through the system. */
export class NotificationManager {
  private static instance: NotificationManager | undefined;

  private readonly configuration: NotificationConfiguration;

  /**
   * Given values are spread last and so win over the defaults.
   */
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

  /**
   * Merges into the existing object: passing `{ showPreviews: false }` leaves the other three
   * settings as they were. A key that is present but undefined overwrites its setting.
   */
  setNotificationConfiguration(configuration: Partial<NotificationConfiguration>): void {
    Object.assign(this.configuration, configuration);
  }

  setConfiguration(configuration: Partial<NotificationConfiguration>): void {
    this.setNotificationConfiguration(configuration);
  }

  checkPageFocus(): boolean {
    return document.hasFocus();
  }

  isMessageNeedNotification(message: ReceivedMessage | undefined): boolean {
    // The bare name is the imported function and not this method, so nothing recurses.
    return isMessageNeedNotification(message);
  }

  /** Shows a notice when the user wants one and is not looking at the message. */
  async notify(message: ReceivedMessage): Promise<void> {
    const isPermitted = await this.requestNotificationPermission();
    if (!isPermitted || !this.configuration.allowNotifications) return;
    // Judged after the wait for the permission, so what the user looks at by then counts, and not
    // what was in view when the message came.
    if (this.isMessageNeedNotification(message)) await this.handleNotification(message);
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
      // An answer of "default", when the user closes the question undecided, counts as no
      // permission just as "denied" does.
      return (await Notification.requestPermission()) === "granted";
    } catch {
      return false;
    }
  }

  async handleNotification(message: ReceivedMessage): Promise<void> {
    const { notificationTitle, notificationIcon } = this.configuration;
    const isCall = this.getNotificationType(message) === "call";
    const call = isCall ? this.getCallNotificationInfo(message) : undefined;
    // A call without an end is still ringing. Its notice asks to stay until the user acts, and the
    // same flag in `subject` lets the notice be found and taken back when the ringing stops. Chat
    // messages have no `call` and so never count as ringing.
    const isRinging = call !== undefined && !call.callEnd;
    const notice = {
      title: notificationTitle,
      options: {
        icon: notificationIcon,
        badge: notificationIcon,
        body: call ? call.content : await this.getChatNotificationContent(message),
        requireInteraction: isRinging,
      },
      subject: { conversationID: message.conversationID ?? "", isRinging },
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
    // Without an ID or a type the body stays empty, but the notice is still shown with its title.
    if (!message.ID || !message.type) return "";
    if (this.configuration.showPreviews) {
      const title = await this.getChatNotificationContentTitle(message);
      return title + this.getChatNotificationContentText(message);
    }

    // The total of unread messages and not this chat's: a total of 3 gives "您有 3 条新消息".
    const count = QEPStore.getInstance().getData("conversation", "totalUnreadCount");
    return `${translate("QEPChat.您有")} ${count} ${translate("QEPChat.条新消息")}`;
  }

  async getChatNotificationContentTitle(message: ReceivedMessage): Promise<string> {
    switch (message.conversationType) {
      case TYPES.CONV_C2C:
        // `||` and not `??`, so that an empty nick falls back too: nick "" from "bob" gives "bob:
        // ".
        return `${message.nick || message.from}: `;
      case TYPES.CONV_GROUP:
        // A group's notice names the group and not the member who wrote.
        return `${await findGroupName(message.conversationID ?? "")}: `;
      case TYPES.CONV_SYSTEM:
        return `${translate("QEPChat.系统消息")}: `;
      default:
        return "";
    }
  }

  getChatNotificationContentText(message: ReceivedMessage): string {
    const { nameInNotice } = messageKindOf(message.type);
    // Kinds with a name of their own, such as pictures, are told by that name. Otherwise the text
    // itself is shown, or nothing if the message holds none.
    if (nameInNotice) return translate(nameInNotice);
    return payloadOf(message, TYPES.MSG_TEXT)?.text ?? "";
  }
}

/**
 * Falls back to the ID where the conversation, its profile or the name is missing or empty.
 */
async function findGroupName(conversationID: string): Promise<string> {
  const conversations = QEPConversationService.getInstance();
  const conversation = await conversations.getConversationModel(conversationID);
  return conversation?.groupProfile?.name || conversationID;
}

/**
 * Failures are caught here because the click's handler is called without waiting for its promise,
 * which would otherwise reject unhandled.
 */
async function openConversation(conversationID: string): Promise<void> {
  // Nobody can chat with the system.
  if (conversationID.startsWith(TYPES.CONV_SYSTEM)) return;

  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
  } catch (error) {
    console.warn("The conversation of a notice could not be opened.", error);
  }
}
