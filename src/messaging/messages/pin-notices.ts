/*
 * Turns pushes about pinned group messages into the event that the application hears. One push may
 * carry several notices, and a notice that is neither a complete pin nor a complete unpin yields
 * no event. A pin brings the whole message, while an unpin brings just the values that identify
 * one.
 */
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import { oncePerItem } from "../core/events/once-per-item.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { PinOperation, type PinnedGroupMessagePush } from "../protocol/index.ts";
import { createGroupMessage } from "./receiving/received-message.ts";

type PinNotice = PinnedGroupMessagePush["GroupTips"][0];

/** Tells the application what members of a group put above its chat, and what they take down. */
export function installPinNotices({ notificationCenter }: PluginCore): void {
  notificationCenter.subscribeInnerEvent(
    InnerEvent.MESSAGE_PUSH,
    InnerEventSubType.GROUP_MESSAGE_PINNED,
    oncePerItem(({ GroupTips: notices }: PinnedGroupMessagePush) => {
      for (const notice of notices) {
        const data = readNotice(notice);
        const name = EVENT.PINNED_GROUP_MESSAGE_UPDATED;
        if (data) notificationCenter.emitOuterEvent(name, { name, data });
      }
    }),
  );
}

/**
 * OpType alone does not decide: the matching part must be there too, otherwise the answer is
 * undefined and the subscriber skips the notice.
 */
function readNotice({ ToGroupId: groupID, MsgBody: news }: PinNotice) {
  const { UserId: userID, NickName, ImageUrl } = news.MsgOperatorMemberExtraInfo;
  const operatorInfo = { userID, nick: NickName ?? "", avatar: ImageUrl ?? "" };
  const { PinnedMsg: pinned, SdkGroupMessageId: unpinned } = news;
  if (news.OpType === PinOperation.PINNED && pinned) {
    const message = createGroupMessage(pinned);
    message.pinnerInfo = operatorInfo;
    return { groupID, message, isPinned: true, operatorInfo };
  }
  if (news.OpType === PinOperation.UNPINNED && unpinned) {
    const { SenderTinyId, ClientTime: clientTime, Random: random } = unpinned;
    // A plain record stands in for the message, as no body comes with an unpin. Sender 1442,
    // client time 1001 and random 1 give the ID 1442-1001-1.
    const message = {
      ID: `${SenderTinyId}-${clientTime}-${random}`,
      sequence: unpinned.MsgSeq,
      random,
      time: unpinned.ServerTime,
      clientTime,
    };
    return { groupID, message, isPinned: false, operatorInfo };
  }
  return undefined;
}
