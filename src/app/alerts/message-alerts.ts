import { isCallMessage, QEPChatEngine, QEPStore, type ConversationModel } from "#chat-engine";
import { isH5 } from "#QEPKit";
import { watch } from "vue";

import { callView } from "../calls/call-seat.ts";
import { isNativeShell } from "../native/native-shell.ts";
import { settings } from "../settings.ts";
import { playAlertBeep, resumeSound, vibrate } from "./alert-sound.ts";
import { isMessageNeedNotification, type ReceivedMessage } from "./alertable-message.ts";
import { isQuietCallStep } from "./call-notice.ts";
import { NotificationManager } from "./notification-manager.ts";
import { takeBackNotices, type NoticeSubject } from "./system-notice.ts";

const { TYPES } = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();

/** Push notices take their place in the native shell. */
const hasSystemNotices = !isNativeShell();

let isInstalled = false;
let noticeWork = Promise.resolve();

/** On phones, lets the user hear, feel and see that a message has come while they are elsewhere. */
export function installMessageAlerts(): void {
  if (isInstalled || typeof window === "undefined" || !(isH5 || isNativeShell())) {
    return;
  }
  isInstalled = true;

  const notifications = NotificationManager.getInstance();
  notifications.setNotificationConfiguration({
    showPreviews: true,
    allowNotifications: true,
    notificationTitle: settings.appName,
    notificationIcon: settings.notificationIcon,
  });
  if (hasSystemNotices) void notifications.requestNotificationPermission();
  store.watch("chat", {
    newMessageList: (messages: readonly ReceivedMessage[]) => messages.forEach(alert),
  });
  if (hasSystemNotices) {
    store.watch("conversation", { conversationList: takeBackReadNotices });
    watch(() => callView.isRinging, takeBackCallNotices);
  }
  listenForFirstTouch();
}

function alert(message: ReceivedMessage): void {
  if (hasSystemNotices && isCallMessage(message)) takeBackCallNotices();
  if (message.flow === "out" || !isMessageNeedNotification(message)) return;
  if (isQuietCallStep(message)) return;

  playAlertBeep();
  vibrate();
  if (hasSystemNotices) inTurn(() => NotificationManager.getInstance().notify(message));
}

/** The chat may have been read elsewhere. Live groups count nothing as unread. */
function takeBackReadNotices(conversations: readonly ConversationModel[]): void {
  if (!store.getData("conversation", "isListKnown")) return;

  const isUnread = ({ unreadCount, groupProfile }: ConversationModel): boolean =>
    unreadCount > 0 || groupProfile?.type === TYPES.GRP_AVCHATROOM;
  const unreadIDs = new Set(conversations.filter(isUnread).map((chat) => chat.conversationID));
  takeBack(({ conversationID }) => !unreadIDs.has(conversationID));
}

/** Each step of a call is the end of the ringing, except what others in a group do while it goes on. */
function takeBackCallNotices(): void {
  if (!callView.isRinging) takeBack(({ isRinging }) => isRinging);
}

function takeBack(isOver: (subject: NoticeSubject) => boolean): void {
  const mayBeShown = "Notification" in window && Notification.permission === "granted";
  if (mayBeShown) inTurn(() => takeBackNotices(isOver));
}

/** What is taken back must have been shown. */
function inTurn(act: () => Promise<void>): void {
  noticeWork = noticeWork.then(act).catch((error: unknown) => {
    console.warn("The system's notices could not be changed.", error);
  });
}

/** Before a touch the page is silent, and some browsers do not let it ask for notices. */
function listenForFirstTouch(): void {
  const once = { once: true, passive: true, capture: true };
  window.addEventListener("touchstart", resumeSound, once);
  window.addEventListener(
    "click",
    () => {
      resumeSound();
      if (hasSystemNotices) void NotificationManager.getInstance().requestNotificationPermission();
    },
    once,
  );
}
