import { ERROR_CODE, isNetworkFailure, type ServiceErrorCode } from "#chat-engine";
import type { TextKey } from "#texts";

import { showToast } from "../common/toast/show-toast.ts";
import { ToastType } from "./constants.ts";
import { translate } from "./translate.ts";

/** What the messaging client and the account service reject with. A `message` is for the log. */
interface Failure {
  readonly name?: string;
  readonly code?: number;
  /** In place of `code` when a request of an upload was refused. */
  readonly errorCode?: number;
  /** The reason in the page's language. */
  readonly errorMessage?: string;
}

/** The reasons that people can do something about, or should know. */
const textsByCode: ReadonlyMap<number, TextKey> = new Map([
  // Where files are stored, HTTP statuses are the codes.
  [413, "SendFailure.文件过大，无法发送"],
  [415, "SendFailure.文件已损坏或格式不受支持"],
  [429, "SendFailure.发送的文件过多，请稍后重试"],
  // Only hosted services refuse with these.
  [3123, "QEPChat.文本包含本地审核拦截词"],
  [4004, "QEPChat.图片消息失败,无效的图片格式"],
  [4005, "QEPChat.文件消息失败,禁止发送违规封禁的文件"],
  [7004, "QEPChat.文件不存在,请检查文件路径是否正确"],
  [7005, "QEPChat.文件大小超出了限制,如果上传文件,最大限制是100MB"],

  [ERROR_CODE.MESSAGE_TOO_LONG, "QEPChat.消息长度超出限制,消息长度不要超过12K"],
  [10017 satisfies typeof ServiceErrorCode.SENDER_MUTED, "QEPChat.您已被禁止聊天"],
  [20006 satisfies typeof ServiceErrorCode.MESSAGE_NOT_DELIVERABLE, "SendFailure.无法发送该消息"],
  [20007 satisfies typeof ServiceErrorCode.BLOCKED_BY_RECEIVER, "SendFailure.对方拒收了您的消息"],
  [
    80001 satisfies typeof ServiceErrorCode.RISKY_CONTENT,
    "QEPChat.消息或者资料中文本存在敏感内容,发送失败",
  ],
  [
    80004 satisfies typeof ServiceErrorCode.RISKY_PICTURE,
    "QEPChat.消息中图片存在敏感内容,发送失败",
  ],
  [
    120001 satisfies typeof ServiceErrorCode.NOT_FRIENDS,
    "SendFailure.无法发送该消息，请先添加好友并等待对方同意，或联系管理员",
  ],
]);

/** With these a file is refused however often it is sent: by its storage, or by the client before it is uploaded. */
const codesOfUnfitFiles: readonly unknown[] = [
  ...[413, 415],
  ...[2108, 2252, 2253, 2301, 2351, 2352, 2402],
];

/** Whether sending the same again would fail again. */
export function isFinalFailure(failure: unknown): boolean {
  return codesOfUnfitFiles.includes((failure as Failure | undefined)?.code);
}

/** Tells the user why something failed; `general` is for failures without a reason that people could read. */
export function showFailure(failure: unknown, general?: string): void {
  showToast({ message: failureText(failure, general), type: ToastType.ERROR });
}

export function failureText(
  failure: unknown,
  general = translate("Failure.操作失败，请稍后重试"),
): string {
  if (isNetworkFailure(failure)) return translate("QEPConversation.网络异常，请您检查网络设置");

  const { name, errorCode, code = errorCode, errorMessage } = (failure ?? {}) as Failure;
  // The messaging client knows texts in the page's language by their codes. Without one it speaks to the log.
  if (name === "ChatError" && code === undefined) return general;

  const key = code === undefined ? undefined : findText(code);
  return key ? translate(key).trim() : errorMessage || general;
}

function findText(code: number): TextKey | undefined {
  const isStorageFault = code >= 500 && code <= 599;
  return isStorageFault ? "SendFailure.服务异常，请稍后重试" : textsByCode.get(code);
}
