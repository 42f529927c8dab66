import type { TextKey } from "#texts";

const REMOVED = 4;
const DISMISSED = 5;

/** The key of what a user reads in place of the input when a group is lost. */
export function leaveTextKey(operationType: number): TextKey {
  if (operationType === REMOVED) return "QEPChat.您已被管理员移出群聊";
  if (operationType === DISMISSED) return "QEPChat.该群聊已被解散";
  return "QEPChat.您已退出该群聊";
}
