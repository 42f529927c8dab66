import { partition } from "es-toolkit";

import { ChatError } from "../core/errors/chat-error.ts";
import type { AccountResult } from "../protocol/index.ts";
import type { UserFailure } from "../records.ts";

/** Some commands answer for each user separately: those whom it worked for, and why it did not for the others. */
export function splitResults<Item extends AccountResult>(
  items: readonly Item[] = [],
  hasWorked = ({ ResultCode }: Item) => !ResultCode,
): { succeeded: Item[]; failureUserIDList: UserFailure[] } {
  const [succeeded, failed] = partition(items, hasWorked);
  return {
    succeeded,
    failureUserIDList: failed.map(({ To_Account, ResultCode, ResultInfo }) => ({
      userID: To_Account,
      code: ResultCode,
      message: ResultInfo,
    })),
  };
}

/** The verdict on a single user. No verdict is a failure: nothing says that it worked. */
export function checkResult(items: readonly AccountResult[] | undefined): void {
  const result = items?.[0];
  if (result && !result.ResultCode) return;

  const { ResultCode: code, ResultInfo: message = "The service has not said whether it worked" } =
    result ?? {};
  throw new ChatError({ code, message });
}
