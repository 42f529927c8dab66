/*
 * Asks the service for one page of kept history and hands its answer back as it came. One-to-one
 * pages are found by a time and a key, group pages by a sequence or a list of sequences, so each
 * kind has its own request. A third function is a shorthand for the one-to-one request that fills
 * in defaults and fixes the direction at 0.
 */
import { buildAndSendPacket } from "../../core/shared/service-requests.ts";
import type {
  C2cHistoryAnswer,
  GroupHistoryAnswer,
  HistoryDirection,
} from "../../protocol/index.ts";

/** 0 leads to older messages, 1 to newer ones. */
export type Direction = (typeof HistoryDirection)[keyof typeof HistoryDirection];

const DEFAULT_COUNT = 15;

export function getC2CRoamingMessagesByAnchor({
  peerAccount,
  count,
  lastMessageTime,
  messageKey,
  direction,
}: {
  peerAccount: string;
  count: number;
  lastMessageTime: number;
  messageKey: string;
  direction: Direction;
}): Promise<C2cHistoryAnswer | undefined> {
  return buildAndSendPacket({
    servcmd: "openim.getroammsg",
    data: {
      Peer_Account: peerAccount,
      MaxCnt: count,
      WithRecalledMsg: 1,
      LastMsgTime: lastMessageTime,
      MsgKey: messageKey,
      GetDirection: direction,
    },
  });
}

export function getGroupRoamingMessagesByAnchor({
  groupID,
  count,
  messageSequence,
  messageSequenceList,
  getType,
}: {
  groupID: string;
  count: number;
  messageSequence?: number;
  messageSequenceList?: readonly number[];
  getType?: number;
}): Promise<GroupHistoryAnswer | undefined> {
  // A sequence of 0 goes out as undefined, just like one that wasn't given, and so does an empty
  // list.
  return buildAndSendPacket({
    servcmd: "group_open_http_svc.group_msg_get",
    data: {
      GroupId: groupID,
      ReqMsgNumber: count,
      WithRecalledMsg: 1,
      Version: 1,
      GetType: getType,
      ReqMsgSeq: messageSequence || undefined,
      ReqMsgSeqList: messageSequenceList?.length ? [...messageSequenceList] : undefined,
    },
  });
}

export async function getRoamingMessages({
  peerAccount,
  count = DEFAULT_COUNT,
  lastMessageTime = 0,
  messageKey,
}: {
  peerAccount: string;
  count?: number;
  lastMessageTime?: number;
  messageKey: string;
}): Promise<C2cHistoryAnswer | []> {
  const page = { peerAccount, count, lastMessageTime, messageKey, direction: 0 } as const;
  // Without an answer the caller gets an empty array, not undefined; it has no MsgList to read.
  return (await getC2CRoamingMessagesByAnchor(page)) ?? [];
}
