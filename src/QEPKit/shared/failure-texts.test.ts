import { MAX_FILE_BYTES, MAX_MESSAGE_BYTES } from "#chat-engine";
import { kitLanguages } from "#texts/testing";
import { expect, test } from "vitest";

import { failureText } from "./failure-texts.ts";

const FILE = 255;

test.each(Object.entries(kitLanguages))("the texts of %s name the limits that hold", (_, table) => {
  const texts = table.QEPChat;
  expect(texts["文件大小超出了限制,如果上传文件,最大限制是100MB"]).toContain(
    `${MAX_FILE_BYTES[FILE] / 1024 ** 2}MB`,
  );
  expect(texts["消息长度超出限制,消息长度不要超过12K"]).toContain(`${MAX_MESSAGE_BYTES / 1024}K`);
});

test.each([
  [{ code: 2801 }, "网络异常，请您检查网络设置"],
  [{ errorCode: 2801 }, "网络异常，请您检查网络设置"],
  [{ code: 0, message: "CORS blocked or network error" }, "网络异常，请您检查网络设置"],
  [{ code: 120001 }, "无法发送该消息，请先添加好友并等待对方同意，或联系管理员"],
  [{ code: 9, message: 'login failed. error: {"code": 9}', errorMessage: "群已满" }, "群已满"],
  [{ code: 415, message: '{"Code":"UnsupportedMediaType"}' }, "文件已损坏或格式不受支持"],
  [{ code: 507, message: "" }, "服务异常，请稍后重试"],
  [{ code: 403, message: '{"Code":"AccessDenied"}' }, "发送失败"],
  [{ name: "ChatError", errorMessage: "Upload failed with status 403" }, "发送失败"],
  [new TypeError("x is undefined"), "发送失败"],
  [undefined, "发送失败"],
])("the failure %j is told as %j", (failure, text) => {
  expect(failureText(failure, "发送失败")).toBe(text);
});
