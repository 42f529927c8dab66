import type { GroupNoticeContent } from "#messaging";
import type { TextIn } from "#texts";

/** Answers the text of a key below "message.tip". */
type TipText = (key: TextIn<"message.tip">) => string;
type NoticeText = (operator: string, group: string, t: TipText) => string;

const invited: NoticeText = (operator, group, t) => `${operator} ${t("邀请你加群")}：${group}`;

/** By notice type. */
const noticeTexts = new Map<number | undefined, NoticeText>([
  [1, (operator, group, t) => `${operator} ${t("申请加入群组")}：${group}`],
  [2, (_, group, t) => `${t("成功加入群组")}：${group}`],
  [3, (_, group, t) => `${t("申请加入群组")}：${group} ${t("被拒绝")}`],
  [4, (operator, group, t) => `${t("你被管理员")}${operator} ${t("踢出群组")}：${group}`],
  [5, (operator, group, t) => `${t("群")}：${group} ${t("被")} ${operator} ${t("解散")}`],
  [6, (operator, group, t) => `${operator} ${t("创建群")}：${group}`],
  [7, invited],
  [8, (_, group, t) => `${t("你退出群组")}：${group}`],
  [
    9,
    (operator, group, t) => `${t("你被")}${operator} ${t("设置为群")}：${group} ${t("的管理员")}`,
  ],
  [
    10,
    (operator, group, t) => `${t("你被")}${operator} ${t("撤销群")}：${group} ${t("的管理员身份")}`,
  ],
  [12, invited],
  [13, (operator, group, t) => `${operator} ${t("同意加群")}：${group}`],
  [14, (operator, group, t) => `${operator} ${t("拒接加群")}：${group}`],
]);
const CUSTOM_NOTICE = 255;

export function groupNoticeText(notice: Partial<GroupNoticeContent>, t: TipText): string {
  const { operationType, operatorID = "", groupProfile, userDefinedField = "" } = notice;
  if (operationType === CUSTOM_NOTICE) return `${t("自定义群系统通知")}: ${userDefinedField}`;

  const group = groupProfile?.groupName || groupProfile?.groupID || "";
  return noticeTexts.get(operationType)?.(operatorID, group, t) ?? "未解析的群系统通知";
}
