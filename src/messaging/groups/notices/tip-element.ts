import type { ChangedGroupProfile, GroupTipContent, GroupTipMember } from "../../payloads.ts";
import {
  ElementType,
  type ChangedGroupSettings,
  type GroupMemberBrief,
  type GroupTipBody,
  InviteOption,
} from "../../protocol/index.ts";
import { groupFields, readValue, type ToldField } from "../group-fields.ts";
import { type GroupRecordOfNotice, readGroupOfNotice, ServiceElement } from "./service-element.ts";

type ReceivedTip = GroupTipBody & { readonly GroupInfo?: GroupRecordOfNotice };

/** As `InviteOption` numbers them. */
const INVITE_OPTIONS: readonly unknown[] = [
  InviteOption.DISABLE_INVITE,
  InviteOption.NEED_PERMISSION,
  InviteOption.FREE_ACCESS,
];

/** Tells all members of a group what has happened in it. */
export class GroupTipElement extends ServiceElement<GroupTipContent> {
  /** A tip is a single record, without a content of its own. */
  static parseServerPushElement(body: object): GroupTipElement {
    const tip = body as ReceivedTip;
    const operatorID = tip.Operator_Account ?? "";
    return new GroupTipElement({
      operationType: tip.OpType,
      operatorID,
      operatorInfo: readMember(tip.MsgOperatorMemberExtraInfo ?? { UserId: operatorID }),
      userIDList: tip.List_Account ?? [operatorID],
      memberList: readMembers(tip),
      memberCount: tip.MemberNum,
      groupProfile: readGroupOfNotice(tip.GroupInfo),
      newGroupProfile: readChangedGroup(tip.MsgGroupNewInfo),
    });
  }

  get type(): string {
    return ElementType.MSG_GRP_TIP;
  }
}

/** Of the two lists the one that comes first says who is concerned, and the other more about them. */
function readMembers(tip: GroupTipBody): GroupTipMember[] {
  const { MsgMemberExtraInfo: briefs, MsgMemberInfo: mutes } = tip;
  const members = briefs?.map(readMember) ?? [];
  const muted = mutes?.map(({ User_Account: userID, ShutupTime: muteTime }) => ({
    userID,
    muteTime,
  }));
  if (!muted) return members;

  const names = Object.keys(tip);
  const areMutesFirst = names.indexOf("MsgMemberInfo") < names.indexOf("MsgMemberExtraInfo");
  const [listed, details] = !briefs || areMutesFirst ? [muted, members] : [members, muted];
  return listed.map((member) => ({
    ...details.find(({ userID }) => userID === member.userID),
    ...member,
  }));
}

function readMember({ UserId, NickName, ImageUrl, Role }: GroupMemberBrief): GroupTipMember {
  return { userID: UserId, nick: NickName, avatar: ImageUrl, role: Role };
}

/** In the order of the record: the screens tell of the first change. */
function readChangedGroup(changes: Partial<ChangedGroupSettings> = {}) {
  const fields: Partial<Record<ToldField | "groupName", unknown>> = {};
  for (const [name, value] of Object.entries(changes) as [keyof ChangedGroupSettings, unknown][]) {
    if (name === "InviteOption") fields.inviteOption = INVITE_OPTIONS[value as number] ?? value;

    const [field, line] = groupFields.find(([, { told }]) => told === name) ?? [];
    if (line)
      fields[field === "name" ? "groupName" : (field as ToldField)] = readValue(line, value);
  }
  return fields as Partial<ChangedGroupProfile>;
}
