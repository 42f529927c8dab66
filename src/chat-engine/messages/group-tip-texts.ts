/*
 * Writes the line for a group tip from its operation type, with translated pieces from the caller.
 * Most lines start from the names of the members concerned; a profile update is passed on to a
 * second function, which names the operator instead and words the first changed field.
 */
import { readName } from "#common";
import { TYPES, type GroupTipContent, type GroupTipMember } from "#messaging";
import type { TextIn } from "#texts";

import { shorten } from "./shorten.ts";

type GroupTip = Partial<GroupTipContent>;

type TipText = TextIn<"message.tip">;

interface TipTexts {
  t(key: TipText): string;
  /** Whether the language tables have that text. */
  has(key: TipText): boolean;
}

/** The line in a group chat that tells who came, went or changed something. */
export function groupTipText(tip: GroupTip, senderNick: string, { t, has }: TipTexts): string {
  const members = tip.memberList ?? [];
  // Listed members come first, then the sender's nick, then the bare user IDs. Only members' names
  // are shortened.
  const names =
    members.length > 0
      ? members.map((member) => shorten(nameOf(member))).join(",")
      : senderNick || (tip.userIDList ?? []).join(",");
  const subject = `${t("群成员")}${t("：")}${names}`;

  switch (tip.operationType) {
    case TYPES.GRP_TIP_MBR_JOIN:
      return `${names} ${t("加入群组")}`;
    case TYPES.GRP_TIP_MBR_QUIT:
      return `${subject} ${t("退出群组")}`;
    case TYPES.GRP_TIP_MBR_KICKED_OUT:
    case TYPES.GRP_TIP_BAN_AVCHATROOM_MEMBER:
      return `${subject} ${t("被")}${t("踢出群组")}`;
    case TYPES.GRP_TIP_MBR_SET_ADMIN:
      return `${subject} ${t("成为管理员")}`;
    case TYPES.GRP_TIP_MBR_CANCELED_ADMIN:
      return `${subject} ${t("被撤销管理员")}`;
    case TYPES.GRP_TIP_GRP_PROFILE_UPDATED:
      return groupProfileText(tip, senderNick, { t, has });
    case TYPES.GRP_TIP_MBR_PROFILE_UPDATED: {
      // The last member's mute time decides for everybody named. A missing time counts as 0 and
      // reads as unmuted.
      const isMuted = (members.at(-1)?.muteTime ?? 0) > 0;
      return `${subject} ${t(isMuted ? "被禁言" : "被取消禁言")}`;
    }
    default:
      return `[${t("群提示消息")}]`;
  }
}

/** The first changed field decides. */
export function groupProfileText(tip: GroupTip, senderNick: string, texts: TipTexts): string {
  const { t, has } = texts;
  const operator = senderNick || tip.operatorID || "";
  // Later fields are ignored, so a change that starts with a field unknown below gives an empty
  // line even if a known one follows.
  const [change]: [string, unknown][] = Object.entries(tip.newGroupProfile ?? {});
  if (!change) return "";

  const [field, value] = change;
  switch (field) {
    case "muteAllMembers":
      return `${t("管理员")} ${operator} ${t(value ? "开启全员禁言" : "取消全员禁言")}`;
    case "ownerID": {
      // The member entry can supply a nick; the changed value is only the fallback.
      const [owner] = tip.memberList ?? [];
      return `${owner ? nameOf(owner) : String(value)} ${t("成为新的群主")}`;
    }
    case "groupName":
      return `${operator} ${t("修改群名为")} ${String(value)}`;
    case "notification":
      // Tables without this text get a line that leaves out the announcement itself.
      return has("把群公告修改为")
        ? `${operator} ${t("把群公告修改为")} "${String(value)}"`
        : `${operator} ${t("发布新公告")}`;
    default:
      return "";
  }
}

function nameOf(member: GroupTipMember): string {
  return readName(member.nick) || member.userID;
}
