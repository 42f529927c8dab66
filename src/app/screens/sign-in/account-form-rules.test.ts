/*
 * Runs findFault on one field at a time while the others keep valid values, and expects the text
 * of the first rule that fails, or undefined. Many rows sit at a limit: usernames and trimmed
 * nicknames of 32 and 33 characters, or passwords of five and six, where spaces count.
 */
import { expect, test } from "vitest";

import { type AccountField, type AccountValues, findFault } from "./account-form-rules.ts";

const valid: AccountValues = {
  username: "anna",
  nickname: "Anna",
  password: "correct horse",
  confirmPassword: "correct horse",
};

test.each<[AccountField, string, string | undefined]>([
  ["username", "", "请输入用户名"],
  ["username", "   ", "用户名格式不正确"],
  ["username", "ab", "用户名格式不正确"],
  ["username", "ab_1-c", undefined],
  ["username", " anna ", undefined],
  ["username", "a".repeat(32), undefined],
  ["username", "a".repeat(33), "用户名格式不正确"],
  ["username", "1anna", "用户名格式不正确"],
  ["username", "_anna", "用户名格式不正确"],
  ["username", "ännchen", "用户名格式不正确"],
  ["nickname", "  ", "请输入昵称"],
  ["nickname", ` ${"名".repeat(32)} `, undefined],
  ["nickname", "名".repeat(33), "昵称过长"],
  ["password", "", "请输入密码"],
  ["password", "12345", "密码至少6位"],
  ["password", "      ", undefined],
  ["confirmPassword", "", "请确认密码"],
  ["confirmPassword", "correct horse ", "两次密码不一致"],
])("%s %j: %s", (field, value, fault) => {
  expect(findFault(field, { ...valid, [field]: value })).toBe(fault);
});
