/*
 * Turns a record with abbreviated keys into a PolledItem with full ones. Each level has its own
 * key table, which rename applies to a copy: first to the item, then to its group and its body. A
 * body that is a single object then gets the fields that can be derived from its operator, the
 * event and the time. Where a record is expected, anything else counts as an empty one.
 */
import { isRecord } from "#common";
import { PolledEvent, SYSTEM_ACCOUNT, type PolledItem } from "../../protocol/index.ts";

type WireRecord = Readonly<Record<string, unknown>>;

const ITEM_KEYS: WireRecord = {
  E: "Event",
  MCT: "MsgClientTime",
  MR: "MsgRandom",
  MP: "MsgPriority",
  MTS: "MsgTimeStamp",
  GId: "ToGroupId",
  MS: "MsgSeq",
  CCD: "CloudCustomData",
  F_Account: "From_Account",
  IsSys: "IsSystemMsg",
  GInf: "GroupInfo",
};

const GROUP_KEYS: WireRecord = {
  GN: "GroupName",
  GT: "GroupType",
  F_Hd: "From_AccountHeadurl",
  F_NN: "From_AccountNick",
  F_Ll: "From_AccountLevel",
};

const BODY_KEYS: WireRecord = {
  O_Account: "Operator_Account",
  Opt: "OpType",
  L_Account: "List_Account",
  RT: "ReportType",
  UDF: "UserDefinedField",
  OpInf: "MsgOperatorMemberExtraInfo",
  OnlineInf: "OnlineMemberInfo",
};

const MEMBER_KEYS: WireRecord = { Img: "ImageUrl", NN: "NickName" };
const ONLINE_KEYS: WireRecord = { ET: "ExpireTime", Num: "OnlineMemberNum" };

const TIPS: readonly unknown[] = [PolledEvent.TIP, PolledEvent.ONLINE_TIP];

/** Very busy groups may get their messages with short keys. This gives them their full names back. */
export function expandSimplifiedMessage(record: unknown): PolledItem {
  const item = rename(asRecord(record), ITEM_KEYS);
  const event = item.Event;
  if (item.GroupInfo) item.GroupInfo = rename(asRecord(item.GroupInfo), GROUP_KEYS);
  // The elements in a list need only their keys renamed. A single body is also completed,
  // depending on the event. This has to come after the item's own rename, because event and time
  // are read by their full names.
  item.MsgBody = Array.isArray(item.MsgBody)
    ? item.MsgBody.map(expandBody)
    : completeBody(expandBody(item.MsgBody), event, item.MsgTimeStamp);
  if (TIPS.includes(event) || event === PolledEvent.NOTICE) {
    // An empty sender counts as missing here, whereas an empty CloudCustomData is kept below.
    item.From_Account = item.From_Account || SYSTEM_ACCOUNT;
  } else {
    item.CloudCustomData ??= "";
  }
  return item as unknown as PolledItem;
}

function expandBody(record: unknown): Record<string, unknown> {
  const body = rename(asRecord(record), BODY_KEYS);
  if (body.MsgOperatorMemberExtraInfo) {
    body.MsgOperatorMemberExtraInfo = rename(
      asRecord(body.MsgOperatorMemberExtraInfo),
      MEMBER_KEYS,
    );
  }
  if (Array.isArray(body.MsgMemberExtraInfo)) {
    const members: unknown[] = body.MsgMemberExtraInfo;
    body.MsgMemberExtraInfo = members.map((member) => rename(asRecord(member), MEMBER_KEYS));
  }
  if (body.OnlineMemberInfo) {
    body.OnlineMemberInfo = rename(asRecord(body.OnlineMemberInfo), ONLINE_KEYS);
  }
  return body;
}

/** What the short form leaves out because it follows from the rest. */
function completeBody(body: Record<string, unknown>, event: unknown, time: unknown): object {
  const operator = asRecord(body.MsgOperatorMemberExtraInfo);
  // The operator's own fields come last and win over the blanks: O_Account "ben" with NN "Ben"
  // gives UserId "ben", NickName "Ben" and an empty ImageUrl.
  const named = { UserId: body.Operator_Account, ImageUrl: "", NickName: "", ...operator };
  if (TIPS.includes(event)) {
    const accounts = Array.isArray(body.List_Account) ? (body.List_Account as unknown[]) : [];
    // OpType 1 lists the operator as the member concerned. Otherwise each account becomes an entry
    // with nothing but its UserId.
    const listed = body.OpType === 1 ? [named] : accounts.map((UserId) => ({ UserId }));
    return {
      ...body,
      MsgMemberExtraInfo: body.MsgMemberExtraInfo ?? listed,
      MsgOperatorMemberExtraInfo: named,
    };
  }
  if (event !== PolledEvent.NOTICE) return body;

  // A notice carries the operator as one object under MsgMemberExtraInfo, not as a list, so the
  // separate operator field is taken out. The defaults stand first, so that a RemarkInfo or MsgKey
  // that did arrive is kept.
  const { MsgOperatorMemberExtraInfo: _, ...notice } = body;
  const details = { Authentication: "", RemarkInfo: "", MsgKey: 1000 * Number(time) };
  return { ...details, ...notice, MsgMemberExtraInfo: named };
}

/** Keys that have their full name already win. */
function rename(record: WireRecord, names: WireRecord): Record<string, unknown> {
  const entries = Object.entries(record);
  // Only the table's own keys count, so an incoming key such as "constructor" isn't taken for a
  // short name.
  const isShort = ([key]: [string, unknown]) => Object.hasOwn(names, key);
  const renamed = entries
    .filter(isShort)
    .map(([key, value]) => [names[key] as string, value] as const);
  // Later entries win in Object.fromEntries, which is why the renamed ones come first: { E: 3,
  // Event: 5 } ends with Event 5.
  return Object.fromEntries([...renamed, ...entries.filter((entry) => !isShort(entry))]);
}

function asRecord(value: unknown): WireRecord {
  return isRecord(value) ? value : {};
}
