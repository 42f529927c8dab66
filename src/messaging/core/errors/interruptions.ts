import { ERROR_CODE } from "./error-codes.ts";

const NETWORK_FAILURES: readonly unknown[] = [
  ERROR_CODE.NETWORK_ERROR,
  ERROR_CODE.NETWORK_TIMEOUT,
  ERROR_CODE.NO_NETWORK,
  // The HTTP status of an upload that got no answer.
  0,
];
const LOST_LOGINS: readonly unknown[] = [ERROR_CODE.USER_NOT_LOGGED_IN, ERROR_CODE.LOGGED_OUT];

/** Whether no service has answered, which says nothing against what was asked. */
export function isNetworkFailure(error: unknown): boolean {
  return NETWORK_FAILURES.includes(codeOf(error));
}

/** Whether something needs a log-in, or has ended together with one. */
export function isLostLogin(error: unknown): boolean {
  return LOST_LOGINS.includes(codeOf(error));
}

/** A request that a file needed for its upload fails with an `errorCode` alone. */
function codeOf(error: unknown): unknown {
  const { code, errorCode } = (error ?? {}) as { code?: unknown; errorCode?: unknown };
  return code ?? errorCode;
}
