import type { ServiceErrorCode } from "#messaging";

/** What the engine's own failures are: plain records, told apart from the messaging client's errors by their code. */
export interface EngineError {
  readonly code: number;
  readonly message: string;
}

export const EngineErrorCode = {
  NOT_INIT: {
    code: -100000,
    message: "QEPChatEngine 初始化未完成，请确认 QEPChatEngine.login 接口调用是否正常。",
  },
  INVALID_CONV_ID: { code: -100001, message: "会话 ID 无效" },
  CONV_ID_SAME: { code: -100002, message: "您切换的是同一个会话 ID" },
  CONV_NOT_EXIST: { code: -100003, message: "会话不存在" },
  GET_MSG_LIST_ERROR: { code: -100004, message: "Chat SDK is not ready." },
  MISMATCH_TYPE_AND_PAYLOAD: { code: -100005, message: "type 与 payload 不匹配." },
} as const satisfies Record<string, EngineError>;

/** Why the service refused to modify a message, with the line for the log. */
export const ModifyMessageErrorCode = {
  MSG_MODIFY_CONFLICT: {
    code: 2480 satisfies typeof ServiceErrorCode.MODIFICATION_CONFLICT,
    message: "MODIFY_MESSAGE_ERROR,修改消息发生冲突, data.message 是最新的消息",
  },
  MSG_MODIFY_DISABLED_IN_AVCHATROOM: {
    code: 2481 satisfies typeof ServiceErrorCode.MODIFICATION_IN_LIVE_GROUP,
    message: "MODIFY_MESSAGE_ERROR,不支持修改直播群消息.",
  },
  MODIFY_MESSAGE_NOT_EXIST: {
    code: 20026 satisfies typeof ServiceErrorCode.MESSAGE_NOT_FOUND,
    message: "MODIFY_MESSAGE_ERROR,消息不存在.",
  },
} as const satisfies Record<string, EngineError>;
