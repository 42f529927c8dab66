import type { PushItem } from "#messaging/protocol";

/**
 * After a lost connection the client asks for messages, friends and mentions by itself. All other news must be kept for
 * instances that are away, since nothing asks for them.
 */
export function isFetchedAfterReconnect(item: PushItem): boolean {
  if ("C2cMsgArray" in item || "GroupMsgArray" in item || "UserStatusList" in item) return true;
  if ("C2cNotifyMsgArray" in item) return "WithdrawC2cMsgNotify" in item.C2cNotifyMsgArray[0];
  return "Event" in item && item.Event !== 5 && item.Event !== 24;
}
