import { ERROR_CODE } from "#chat-engine";
import { isRecord } from "#common";

const { REPEAT_LOGIN } = ERROR_CODE;
const REPEAT_LOGIN_TEXT = new RegExp(
  String.raw`repeat(ed)?\s*login|["']code["']\s*:\s*${REPEAT_LOGIN}`,
  "i",
);

/** Whether a login failed because the client is logged in already, or is just logging in. */
export function isRepeatLoginError(error: unknown): boolean {
  if (!error) return false;

  const { code, errorCode, data, message } = error as Record<string, unknown>;
  const isRepeated = isRecord(data) && Boolean(data.repeatLogin);
  return (
    (code ?? errorCode) === REPEAT_LOGIN || isRepeated || REPEAT_LOGIN_TEXT.test(String(message))
  );
}
