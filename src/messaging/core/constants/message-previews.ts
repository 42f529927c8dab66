import { TYPES } from "./public-types.ts";

interface PreviewWord {
  readonly chinese: string;
  readonly english: string;
}

/** What stands for a message without text of its own, wherever one line has to show it. */
export const PREVIEW_WORDS = {
  MSG_IMAGE: { chinese: "[图片]", english: "[Image]" },
  MSG_LOCATION: { chinese: "[位置]", english: "[Location]" },
  MSG_AUDIO: { chinese: "[语音]", english: "[Voice]" },
  MSG_VIDEO: { chinese: "[视频]", english: "[Video]" },
  MSG_FILE: { chinese: "[文件]", english: "[File]" },
  MSG_CUSTOM: { chinese: "[自定义消息]", english: "[Custom Messages]" },
  MSG_GRP_TIP: { chinese: "[群提示消息]", english: "[Group Notification]" },
  MSG_GRP_SYS_NOTICE: { chinese: "[群系统通知]", english: "[Group System Message]" },
  MSG_FACE: { chinese: "[动画表情]", english: "[Animated Sticker]" },
  MSG_MERGER: { chinese: "[聊天记录]", english: "[Chat Record]" },
  MSG_STREAM: { chinese: "[流式消息]", english: "[Stream Message]" },
  CREATE_GROUP: { chinese: "创建群组", english: "Create Group" },
  CREATE_COMMUNITY: { chinese: "创建社群", english: "Create Community" },
} as const satisfies Record<string, PreviewWord>;

export type PreviewWordKey = keyof typeof PREVIEW_WORDS;

/** Element type name to the key of its preview word. */
export const PREVIEW_KEY_BY_TYPE: ReadonlyMap<string, PreviewWordKey> = new Map([
  [TYPES.MSG_IMAGE, "MSG_IMAGE"],
  [TYPES.MSG_LOCATION, "MSG_LOCATION"],
  [TYPES.MSG_AUDIO, "MSG_AUDIO"],
  [TYPES.MSG_VIDEO, "MSG_VIDEO"],
  [TYPES.MSG_FILE, "MSG_FILE"],
  [TYPES.MSG_CUSTOM, "MSG_CUSTOM"],
  [TYPES.MSG_GRP_TIP, "MSG_GRP_TIP"],
  [TYPES.MSG_GRP_SYS_NOTICE, "MSG_GRP_SYS_NOTICE"],
  [TYPES.MSG_FACE, "MSG_FACE"],
  [TYPES.MSG_MERGER, "MSG_MERGER"],
  [TYPES.MSG_STREAM, "MSG_STREAM"],
]);
