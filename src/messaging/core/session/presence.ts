/*
 * Schedules a repeated request that shows the service the user's presence; a login starts it, and
 * the end of the session removes it.
 */
import type { FailedRequest } from "../../records.ts";
import { ChatCore } from "../client-hub.ts";
import { buildAndSendPacket } from "../shared/service-requests.ts";
import { readPositiveNumber } from "../utils/positive-number.ts";

const TASK_ID = "login_online_presence_task";
const DEFAULT_INTERVAL_SECONDS = 120;

/** Tells the service now and then that the user is still there. */
export function startPresence(intervalSeconds: unknown): void {
  // The interval comes from the login answer in seconds. A text such as "sixty" is no number, so
  // the default applies: 120 * 1000 = 120,000 ms.
  ChatCore.taskScheduler.addTask({
    id: TASK_ID,
    intervalMs: readPositiveNumber(intervalSeconds, DEFAULT_INTERVAL_SECONDS) * 1000,
    callback: sendOnlinePresenceRequest,
  });
}

export function stopPresence(): void {
  ChatCore.taskScheduler.removeTask(TASK_ID);
}

async function sendOnlinePresenceRequest(): Promise<void> {
  try {
    await buildAndSendPacket({ servcmd: "im_open_status.wshello", data: { isWebUniapp: 0 } });
  } catch (error) {
    // A failed request goes no further than the log.
    const { errorInfo } = error as FailedRequest;
    ChatCore.ssoLog.warn("_sendOnlinePresenceRequest", ` error:${errorInfo}`);
  }
}
