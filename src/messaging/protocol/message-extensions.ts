import type { Flag } from "./connection.ts";
import type { C2cMessageAddress, GroupMessageAddress } from "./reactions.ts";

export interface ExtensionRecord {
  Key: string;
  /** Empty when deleted. */
  Value: string;
  /** In a request the one that the client has seen, 0 for none. */
  Seq: number;
}

export const ExtensionOperation = { SET: 1, DELETE: 2, CLEAR: 3 } as const;

interface ChangeExtensions {
  OperateType: 1 | 2 | 3;
  /** At most 20. */
  ExtensionList: ExtensionRecord[];
}

export type ChangeC2cExtensionsRequest = C2cMessageAddress & ChangeExtensions;
export type ChangeGroupExtensionsRequest = GroupMessageAddress & ChangeExtensions;

export interface ChangeExtensionsAnswer {
  Seq: number;
  /** After a conflict with the value that stands. */
  ExtensionList: { ErrorCode: number; Extension: ExtensionRecord }[];
}

interface ReadExtensions {
  /** Absent for everything. */
  StartSeq?: number;
}

export type C2cExtensionsRequest = C2cMessageAddress & ReadExtensions;
export type GroupExtensionsRequest = GroupMessageAddress & ReadExtensions;

export interface ExtensionsAnswer {
  LatestSeq: number;
  /** 0 when never cleared. */
  ClearSeq: number;
  CompleteFlag: Flag;
  /** Ascending, deleted keys included. */
  ExtensionList: ExtensionRecord[];
}
