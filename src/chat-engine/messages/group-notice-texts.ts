/*
 * Turns a group system notice into one line of text. A table maps the notice's type to a function
 * that arranges the operator, the group and the translated pieces, because the word order differs
 * from sentence to sentence. Custom notices are handled before the table is asked.
 */
import { GroupNoticeType, type GroupNoticeContent } from "#messaging";
import type { TextIn } from "#texts";

/** Answers the text of a key below "message.tip". */
type TipText = (key: TextIn<"message.tip">) => string;
type NoticeText = (operator: string, group: string, t: TipText) => string;

/**
 * Stands in the table under two types, so a change here alters both.
 */
const invited: NoticeText = (operator, group, t) => `${operator} ${t("邀请你加群")}：${group}`;

/** By notice type. */
const noticeTexts = new Map<number | undefined, NoticeText>([
  [
    GroupNoticeType.APPLICATION,
    (operator, group, t) => `${operator} ${t("申请加入群组")}：${group}`,
  ],
  [GroupNoticeType.JOINED, (_, group, t) => `${t("成功加入群组")}：${group}`],
  [
    GroupNoticeType.APPLICATION_REFUSED,
    (_, group, t) => `${t("申请加入群组")}：${group} ${t("被拒绝")}`,
  ],
  [
    GroupNoticeType.REMOVED,
    (operator, group, t) => `${t("你被管理员")}${operator} ${t("踢出群组")}：${group}`,
  ],
  [
    GroupNoticeType.DISMISSED,
    (operator, group, t) => `${t("群")}：${group} ${t("被")} ${operator} ${t("解散")}`,
  ],
  [GroupNoticeType.CREATED, (operator, group, t) => `${operator} ${t("创建群")}：${group}`],
  [GroupNoticeType.INVITED, invited],
  [GroupNoticeType.QUIT, (_, group, t) => `${t("你退出群组")}：${group}`],
  [
    GroupNoticeType.MADE_ADMIN,
    (operator, group, t) => `${t("你被")}${operator} ${t("设置为群")}：${group} ${t("的管理员")}`,
  ],
  [
    GroupNoticeType.NO_LONGER_ADMIN,
    (operator, group, t) => `${t("你被")}${operator} ${t("撤销群")}：${group} ${t("的管理员身份")}`,
  ],
  [GroupNoticeType.ASKED_TO_JOIN, invited],
  [
    GroupNoticeType.INVITATION_ACCEPTED,
    (operator, group, t) => `${operator} ${t("同意加群")}：${group}`,
  ],
  [
    GroupNoticeType.INVITATION_REFUSED,
    (operator, group, t) => `${operator} ${t("拒接加群")}：${group}`,
  ],
]);

export function groupNoticeText(notice: Partial<GroupNoticeContent>, t: TipText): string {
  const { operationType, operatorID = "", groupProfile, userDefinedField = "" } = notice;
  // Can't be a table entry, since those functions aren't given `userDefinedField`.
  if (operationType === GroupNoticeType.CUSTOM)
    return `${t("自定义群系统通知")}: ${userDefinedField}`;

  // An empty group name also gives way to the ID.
  const group = groupProfile?.groupName || groupProfile?.groupID || "";
  // A missing or unlisted type finds no function and ends in this fixed text, which doesn't go
  // through `t`.
  return noticeTexts.get(operationType)?.(operatorID, group, t) ?? "未解析的群系统通知";
}
