/*
 * Turns pushed read receipts into changes of the messages held here and into a public event, and
 * offers the request methods on demand. Installing subscribes to the pushes at once, whereas the
 * class behind the requests is imported when `load` runs. Both push handlers find each message by
 * its identity, replace its `readReceiptInfo` and gather a receipt, and all receipts of one push
 * go out as a single event.
 */
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { EventData } from "../core/events/event-contents.ts";
import { oncePerItem } from "../core/events/once-per-item.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { GroupReadReceiptPush, ReadReceiptPush } from "../protocol/index.ts";
import { messageIDOf } from "./message-addresses.ts";
import { ANY_NUMBER, ANY_TEXT, REQUIRED_LIST, REQUIRED_RECORD } from "./parameter-rules.ts";

type Receipt = EventData[typeof EVENT.MESSAGE_READ_RECEIPT_RECEIVED][0];

export function installReadReceipts(core: PluginCore): void {
  hearReceipts(core);
  // The names have to match methods of `ReadReceiptRequests`, and the validation rules below are
  // keyed by them too.
  core.helper.registerLateApi({
    apiNames: [
      "sendMessageReadReceipt",
      "getMessageReadReceiptList",
      "getGroupMessageReadMemberList",
    ],
    load: async () => new (await import("./read-receipt-requests.ts")).ReadReceiptRequests(core),
  });

  const messageList = [{ key: "messageList", ...REQUIRED_LIST }];
  core.helper.registerValidateConfig({
    auth: {
      sendMessageReadReceipt: true,
      getMessageReadReceiptList: true,
      getGroupMessageReadMemberList: true,
    },
    params: {
      sendMessageReadReceipt: messageList,
      getMessageReadReceiptList: messageList,
      getGroupMessageReadMemberList: {
        message: REQUIRED_RECORD,
        filter: ANY_NUMBER,
        count: ANY_NUMBER,
        cursor: ANY_TEXT,
      },
    },
  });
}

/** Notes in the messages at hand that others have read them. Of messages that are not, nobody wants to know. */
function hearReceipts({ message: { messageDataHandler }, notificationCenter }: PluginCore): void {
  // A push that concerns no message held here gathers nothing and therefore raises no event.
  const tell = (receipts: readonly Receipt[]) => {
    const name = EVENT.MESSAGE_READ_RECEIPT_RECEIVED;
    if (receipts.length > 0) notificationCenter.emitOuterEvent(name, { name, data: receipts });
  };

  const handleReader = ({ C2cMsgInfo, PeerReadTime, Peer_Account }: ReadReceiptPush) => {
    const receipts: Receipt[] = [];
    for (const identity of C2cMsgInfo) {
      const message = messageDataHandler.findMessage(messageIDOf(identity));
      // Being read by the peer is final. Once it is noted, a later push neither moves the
      // timestamp nor is told again.
      if (!message || message.readReceiptInfo.isPeerRead) continue;

      const news = { isPeerRead: true, timestamp: PeerReadTime } as const;
      message.readReceiptInfo = { ...message.readReceiptInfo, ...news };
      receipts.push({ userID: Peer_Account, messageID: message.ID, ...news });
    }
    tell(receipts);
  };

  // Unlike the one-to-one case there is no check for an earlier receipt, because the counts of a
  // group change with each further reader.
  const handleNumbers = ({ GroupTips: tips }: GroupReadReceiptPush) => {
    const receipts: Receipt[] = [];
    for (const { GroupInfo, MsgBody } of tips) {
      // Takes the counts off and leaves the fields that identify the message for `messageIDOf`.
      for (const { ReadNum, UnreadNum, ...identity } of MsgBody.GroupMsgReceiptList) {
        const message = messageDataHandler.findMessage(messageIDOf(identity));
        if (!message) continue;

        // A count that is missing or not a number is left out here, so spreading `news` does not
        // overwrite the known one with undefined.
        const news = {
          ...(typeof ReadNum === "number" && { readCount: ReadNum }),
          ...(typeof UnreadNum === "number" && { unreadCount: UnreadNum }),
        };
        message.readReceiptInfo = { ...message.readReceiptInfo, ...news };
        // Listeners get both numbers in each receipt, with 0 for one that the push did not bring.
        const numbers = { readCount: 0, unreadCount: 0, ...news };
        receipts.push({ groupID: GroupInfo.GroupId, messageID: message.ID, ...numbers });
      }
    }
    tell(receipts);
  };

  const { MESSAGE_PUSH } = InnerEvent;
  const { C2C_MESSAGE_READ_RECEIPT, GROUP_MESSAGE_READ_RECEIPT } = InnerEventSubType;
  notificationCenter.subscribeInnerEvent(MESSAGE_PUSH, C2C_MESSAGE_READ_RECEIPT, handleReader);
  notificationCenter.subscribeInnerEvent(
    MESSAGE_PUSH,
    GROUP_MESSAGE_READ_RECEIPT,
    oncePerItem(handleNumbers),
  );
}
