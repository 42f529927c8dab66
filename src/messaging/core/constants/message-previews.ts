import { ElementType } from "../../protocol/index.ts";

type Word = readonly [chinese: string, english: string];

/** A text is shown by its own words. */
type KindWithWord = Exclude<keyof typeof ElementType, "MSG_TEXT">;

const WORDS = {
  MSG_IMAGE: ["[图片]", "[Image]"],
  MSG_LOCATION: ["[位置]", "[Location]"],
  MSG_AUDIO: ["[语音]", "[Voice]"],
  MSG_VIDEO: ["[视频]", "[Video]"],
  MSG_FILE: ["[文件]", "[File]"],
  MSG_CUSTOM: ["[自定义消息]", "[Custom Messages]"],
  MSG_GRP_TIP: ["[群提示消息]", "[Group Notification]"],
  MSG_GRP_SYS_NOTICE: ["[群系统通知]", "[Group System Message]"],
  MSG_FACE: ["[动画表情]", "[Animated Sticker]"],
  MSG_MERGER: ["[聊天记录]", "[Chat Record]"],
  MSG_STREAM: ["[流式消息]", "[Stream Message]"],
  CREATE_GROUP: ["创建群组", "Create Group"],
  CREATE_COMMUNITY: ["创建社群", "Create Community"],
} satisfies Record<KindWithWord | "CREATE_GROUP" | "CREATE_COMMUNITY", Word>;

/** What stands for a message without text of its own, wherever one line has to show it: in Chinese and in English. */
export const PREVIEW_WORDS: ReadonlyMap<string, Word> = new Map<string, Word>(
  Object.entries(WORDS),
);

/** Element type name to the key of its word, which is also the key of the type. */
export const PREVIEW_KEY_BY_TYPE: ReadonlyMap<unknown, string> = new Map(
  Object.entries(ElementType)
    .filter(([key]) => PREVIEW_WORDS.has(key))
    .map(([key, type]) => [type, key]),
);
