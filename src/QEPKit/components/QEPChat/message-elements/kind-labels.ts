import { QEPChatEngine } from "#chat-engine";

const { TYPES } = QEPChatEngine.getInstance();

const keysByType = new Map<string, string>([
  [TYPES.MSG_TEXT, "QEPChat.[文本]"],
  [TYPES.MSG_IMAGE, "QEPChat.[图片]"],
  [TYPES.MSG_AUDIO, "QEPChat.[语音]"],
  [TYPES.MSG_VIDEO, "QEPChat.[视频]"],
  [TYPES.MSG_FILE, "QEPChat.[文件]"],
  [TYPES.MSG_FACE, "QEPChat.[动画表情]"],
  [TYPES.MSG_LOCATION, "QEPChat.[地理位置]"],
  [TYPES.MSG_CUSTOM, "QEPChat.[自定义消息]"],
  [TYPES.MSG_MERGER, "QEPChat.[聊天记录]"],
]);

/** The key of what a message is called where it cannot be shown itself. */
export function kindLabelKey(type = ""): string {
  return keysByType.get(type) ?? "QEPChat.[消息]";
}
