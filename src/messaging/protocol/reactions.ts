import type { Flag } from "./connection.ts";

/** `MsgSeq_MsgRandom_MsgTimeStamp` of a one-to-one message. */
type MessageKey = string;

export interface C2cMessageAddress {
  From_Account: string;
  To_Account: string;
  MsgKey: MessageKey;
}

export interface GroupMessageAddress {
  GroupId: string;
  MsgSeq: number;
}

interface AddReaction {
  Reaction: string;
  Add_Account: string[];
}

interface RemoveReaction {
  Reaction: string;
  Del_Account: string[];
}

export type AddC2cReactionRequest = C2cMessageAddress & AddReaction;
export type AddGroupReactionRequest = GroupMessageAddress & AddReaction;
export type RemoveC2cReactionRequest = C2cMessageAddress & RemoveReaction;
export type RemoveGroupReactionRequest = GroupMessageAddress & RemoveReaction;

interface ReactionPage {
  Reaction: string;
  /** 0 first. */
  NextSeq: number;
  /** At most 100. */
  Count?: number;
}

export type C2cReactionUsersRequest = C2cMessageAddress & ReactionPage;
export type GroupReactionUsersRequest = GroupMessageAddress & ReactionPage;

export interface ReactionUsersAnswer {
  Reaction_Account: string[];
  /** 0 when that was all. */
  NextSeq: number;
}

export interface C2cReactionsRequest {
  From_Account: string;
  To_Account: string;
  MsgKeyList: MessageKey[];
  /** Users to name for each reaction, 0 to 10. */
  Count: number;
}

export interface GroupReactionsRequest {
  GroupId: string;
  MsgSeqList: number[];
  Count: number;
}

export interface ReactionRecord {
  Reaction: string;
  /** All who reacted so. */
  Count: number;
  /** The first of them. */
  Reaction_Account: string[];
  ReactedByMe: Flag;
}

/** Messages without reactions are left out. */
export interface ReactionsAnswer {
  Results: { MsgKey?: MessageKey; MsgSeq?: number; ReactionList: ReactionRecord[] }[];
}
