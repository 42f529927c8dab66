import { presetGroupAvatar } from "#common";
import { QEPChatEngine } from "#chat-engine";
import type { TextIn } from "#texts";

type GroupText = TextIn<"QEPGroup">;

const { TYPES } = QEPChatEngine.getInstance();

/** One kind of group that people can create. */
export interface GroupTypeOption {
  readonly type: string;
  /** The address of its picture, which a new group has as its avatar. */
  readonly icon: string;
  readonly label: GroupText;
  readonly detail: GroupText;
  /** What the link to the documentation is called; the detail ends just before it. */
  readonly src: GroupText;
}

const groupTypes: readonly Pick<GroupTypeOption, "type" | "label" | "detail">[] = [
  {
    type: TYPES.GRP_PUBLIC,
    label: "陌生人社交群（Public）",
    detail:
      "类似 Drubb 群，创建后群主可以指定群管理员，用户搜索群 ID 发起加群申请后，需要群主或管理员审批通过才能入群。详见",
  },
  {
    type: TYPES.GRP_MEETING,
    label: "临时会议群（Meeting）",
    detail:
      "创建后可以随意进出，且支持查看入群前消息；适合用于音视频会议场景、在线教育场景等与实时音视频产品结合的场景。详见",
  },
  {
    type: TYPES.GRP_WORK,
    label: "好友工作群（Work）",
    detail:
      "类似普通Pimlo群，创建后仅支持已在群内的好友邀请加群，且无需被邀请方同意或群主审批。详见",
  },
  {
    type: TYPES.GRP_AVCHATROOM,
    label: "直播群（AVChatroom）",
    detail:
      "创建后可以随意进出，没有群成员数量上限，但不支持历史消息存储；适合与直播产品结合，用于弹幕聊天场景。详见",
  },
  {
    type: TYPES.GRP_COMMUNITY,
    label: "社群（Community）",
    detail:
      "创建后可以随意进出，最多支持100000人，支持历史消息存储，用户搜索群 ID 发起加群申请后，无需管理员审批即可进群。详见",
  },
];

export const groupTypeList: readonly GroupTypeOption[] = groupTypes.map((option) => ({
  ...option,
  icon: presetGroupAvatar(option.type),
  src: "产品文档",
}));

export function findGroupType(type: string): GroupTypeOption | undefined {
  return groupTypeList.find((option) => option.type === type);
}

/** What types and ways to join are called beside an existing group. */
export const groupTypeNames = new Map<string, GroupText>([
  [TYPES.GRP_WORK, "好友工作群"],
  [TYPES.GRP_PUBLIC, "陌生人社交群"],
  [TYPES.GRP_MEETING, "临时会议群"],
  [TYPES.GRP_AVCHATROOM, "直播群"],
  [TYPES.GRP_COMMUNITY, "社群"],
]);

export const joinOptionNames = new Map<string, GroupText>([
  [TYPES.JOIN_OPTIONS_FREE_ACCESS, "自由加入"],
  [TYPES.JOIN_OPTIONS_NEED_PERMISSION, "需要验证"],
  [TYPES.JOIN_OPTIONS_DISABLE_APPLY, "禁止加群"],
]);
