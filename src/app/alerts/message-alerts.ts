import { QEPStore } from "#chat-engine";
import { isH5 } from "#QEPKit";

import { isNativeShell } from "../native/native-shell.ts";
import { settings } from "../settings.ts";
import { playAlertBeep, resumeSound, vibrate } from "./alert-sound.ts";
import { isMessageNeedNotification, type ReceivedMessage } from "./alertable-message.ts";
import { isQuietCallStep } from "./call-notice.ts";
import { NotificationManager } from "./notification-manager.ts";

/** Push notices take their place in the native shell. */
const hasSystemNotices = !isNativeShell();

let isInstalled = false;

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
  QEPStore.getInstance().watch("chat", {
    newMessageList: (messages: readonly ReceivedMessage[]) => messages.forEach(alert),
  });
  listenForFirstTouch();
}

function alert(message: ReceivedMessage): void {
  if (message.flow === "out" || !isMessageNeedNotification(message)) return;
  if (isQuietCallStep(message)) return;

  playAlertBeep();
  vibrate();
  if (hasSystemNotices) void notify(message);
}

async function notify(message: ReceivedMessage): Promise<void> {
  try {
    await NotificationManager.getInstance().notify(message);
  } catch (error) {
    console.warn("A message could not be shown as a notice.", error);
  }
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
