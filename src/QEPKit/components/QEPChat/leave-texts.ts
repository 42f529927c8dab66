import { GroupNoticeType } from "#chat-engine";
import type { TextKey } from "#texts";

/** The key of what a user reads in place of the input when a group is lost. */
export function leaveTextKey(operationType: number): TextKey {
  if (operationType === GroupNoticeType.REMOVED) return "QEPChat.您已被管理员移出群聊";
  if (operationType === GroupNoticeType.DISMISSED) return "QEPChat.该群聊已被解散";
  return "QEPChat.您已退出该群聊";
}
