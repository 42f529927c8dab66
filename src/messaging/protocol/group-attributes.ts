import type { Flag } from "./connection.ts";

/*
 * One attribute has four spellings: "key", "value", "seq" in requests and in the answer that lists them, "Key", "seq" in
 * the answer to a change, "Key", "Val", "SubKeySeq" in pushes.
 */

export interface ChangeGroupAttributesRequest {
  GroupId: string;
  /** The group's sequence that the client knows, 0 when it has read none. */
  AttrMainSeq: number;
  /** The key of a live group. */
  BytesKey?: string;
  AttrControl?: string[];
  AllowRoomEngineOpt?: boolean;
}

export interface SetGroupAttributesRequest extends ChangeGroupAttributesRequest {
  GroupAttr: { key: string; value: string; seq?: number }[];
}

export interface DeleteGroupAttributesRequest extends ChangeGroupAttributesRequest {
  GroupAttr: { key: string; seq?: number }[];
}

export interface ChangedGroupAttributesAnswer {
  AttrMainSeq: number;
  GroupAttr?: { Key: string; seq: number }[];
}

export interface GroupAttributesRequest {
  GroupId: string;
  /** 1 with the key of a live group. */
  GroupType: Flag;
  Key?: string;
}

export interface GroupAttributesAnswer {
  AttrMainSeq: number;
  /** The whole set. */
  GroupAttrAry: { key: string; value: string; seq: number }[];
}

/** `OpType` of a pushed attribute change. */
export const AttributeChange = { REPLACED: 1, SET: 2, CLEARED: 3, DELETED: 4 } as const;

/** How a tip tells of it. */
export interface PushedGroupAttributes {
  GroupAttrSeq: number;
  OpType: number;
  /** 1: the values come with it. */
  PushChangedAttrValFlag: Flag;
  GroupAttrInfo?: { Key: string; Val: string; SubKeySeq: number }[];
  BytesChangedKeys?: string[];
}

export interface GroupCounterRecord {
  Key: string;
  Value: number;
}

export interface GroupCountersRequest {
  GroupId: string;
  BytesKey?: string;
  GroupCounterKeys?: string[];
}

export interface GroupCountersAnswer {
  GroupCounter: GroupCounterRecord[];
  GroupCounterSeq: number;
}

export interface UpdateGroupCountersRequest {
  GroupId: string;
  GroupCounter: GroupCounterRecord[];
  Mode: "Set" | "Increase" | "Decrease";
  BytesKey?: string;
}

export interface UpdateGroupCountersAnswer {
  /** With the new values. */
  GroupCounter: GroupCounterRecord[];
}

/** `GroupCounterInfo` of the tip that tells of new values (0) or deleted counters (1). */
export interface PushedGroupCounters {
  Type: Flag;
  GroupCounterSeq: number;
  GroupCounter: GroupCounterRecord[];
}
