import { TYPES } from "./public-types.ts";

/** What stands for a message without text of its own, wherever one line has to show it: in Chinese and in English. */
export const PREVIEW_WORDS: ReadonlyMap<string, readonly [chinese: string, english: string]> =
  new Map([
    ["MSG_IMAGE", ["[图片]", "[Image]"]],
    ["MSG_LOCATION", ["[位置]", "[Location]"]],
    ["MSG_AUDIO", ["[语音]", "[Voice]"]],
    ["MSG_VIDEO", ["[视频]", "[Video]"]],
    ["MSG_FILE", ["[文件]", "[File]"]],
    ["MSG_CUSTOM", ["[自定义消息]", "[Custom Messages]"]],
    ["MSG_GRP_TIP", ["[群提示消息]", "[Group Notification]"]],
    ["MSG_GRP_SYS_NOTICE", ["[群系统通知]", "[Group System Message]"]],
    ["MSG_FACE", ["[动画表情]", "[Animated Sticker]"]],
    ["MSG_MERGER", ["[聊天记录]", "[Chat Record]"]],
    ["MSG_STREAM", ["[流式消息]", "[Stream Message]"]],
    ["CREATE_GROUP", ["创建群组", "Create Group"]],
    ["CREATE_COMMUNITY", ["创建社群", "Create Community"]],
  ]);

/** Element type name to the key of its word, which is also the key of the type. */
export const PREVIEW_KEY_BY_TYPE: ReadonlyMap<unknown, string> = new Map(
  Object.entries(TYPES)
    .filter(([key]) => PREVIEW_WORDS.has(key))
    .map(([key, type]) => [type, key]),
);
