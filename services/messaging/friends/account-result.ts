import { ErrorCode, type AccountResult } from "#messaging/protocol";
import { errorText } from "../../requests/error-texts.ts";

/** How one of several accounts in a request fared. */
export function accountResult(userId: string, code: number = ErrorCode.OK): AccountResult {
  return {
    To_Account: userId,
    ResultCode: code,
    ResultInfo: code === ErrorCode.OK ? "" : errorText(code),
  };
}
