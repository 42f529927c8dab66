/*
 * Checks the account form's fields against ordered lists of rules and answers with the text of the
 * first one that fails. Usernames and nicknames are trimmed only for the check, so a value that
 * passes may still have spaces at its ends.
 */
import { MAX_NICKNAME_LENGTH } from "#common";

import type { LoginText } from "../../languages/app-texts.ts";

export type AccountField = "username" | "nickname" | "password" | "confirmPassword";
export type AccountValues = Readonly<Record<AccountField, string>>;

interface Rule {
  readonly failureText: LoginText;
  isMet(value: string, values: AccountValues): boolean;
}

/**
 * A letter and 3 to 31 more word characters or hyphens make 4 to 32 in all: "ab" fails, "ab_1-c"
 * passes.
 */
const USERNAME = /^[A-Za-z][\w-]{3,31}$/;
const SHORTEST_PASSWORD = 6;

/** In the order in which they are checked. */
const rulesByField: Readonly<Record<AccountField, readonly Rule[]>> = {
  username: [
    { failureText: "请输入用户名", isMet: Boolean },
    { failureText: "用户名格式不正确", isMet: (value) => USERNAME.test(value.trim()) },
  ],
  nickname: [
    { failureText: "请输入昵称", isMet: (value) => value.trim() !== "" },
    { failureText: "昵称过长", isMet: (value) => value.trim().length <= MAX_NICKNAME_LENGTH },
  ],
  password: [
    { failureText: "请输入密码", isMet: Boolean },
    { failureText: "密码至少6位", isMet: (value) => value.length >= SHORTEST_PASSWORD },
  ],
  confirmPassword: [
    { failureText: "请确认密码", isMet: Boolean },
    { failureText: "两次密码不一致", isMet: (value, { password }) => value === password },
  ],
};

/** What is wrong with a field, or nothing. */
export function findFault(field: AccountField, values: AccountValues): LoginText | undefined {
  // An empty password breaks both of its rules, but gets only the text of the first.
  return rulesByField[field].find((rule) => !rule.isMet(values[field], values))?.failureText;
}
