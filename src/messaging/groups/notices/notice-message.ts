import { TYPES } from "../../core/constants/public-types.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { parseServerGroupMessage } from "../../messages/parsing/group-message.ts";
import type { GroupMessageRecord, GroupNoticeEntry } from "../../protocol/index.ts";
import { GroupSystemNoticeElement } from "./notice-element.ts";

/** A notice as a message of the system's own conversation. */
export function createNoticeMessage(core: PluginCore, notice: GroupNoticeEntry): ChatMessage {
  const record = { ...notice, MsgBody: [] } as unknown as GroupMessageRecord;
  const message = core.message.messageFactory.createMessage({
    ...parseServerGroupMessage(record),
    conversationType: TYPES.CONV_SYSTEM,
    isSystemMessage: true,
  });
  const body = { ...notice.MsgBody, GroupInfo: notice.GroupInfo };
  message.setElement(GroupSystemNoticeElement.parseServerPushElement(body));
  // Notices without a number of their own would be taken for one and the same.
  const isUnnumbered = message.sequence === message.random && [1, 2].includes(message.random);
  if (isUnnumbered) {
    message.sequence = core.helper.randomInt();
    message.random = core.helper.randomInt();
  }
  return message;
}
