import type { FailedRequest } from "../../records.ts";
import { ChatError, type ChatErrorOptions } from "./chat-error.ts";

/** The error of an operation whose own request failed, or was refused by a check of the client. */
export function toChatError(
  functionName: string,
  failure: unknown,
  details?: Pick<ChatErrorOptions, "moreMessage" | "data" | "replacement1" | "replacement2">,
): ChatError {
  const { errorCode, errorInfo, errorMessage, message } = (failure ?? {}) as Partial<
    FailedRequest & ChatError
  >;
  // The message of one of the client's own errors is for the log: it tells of an operation again.
  const text = errorInfo || errorMessage || (failure instanceof ChatError ? "" : message);
  return new ChatError({ functionName, code: errorCode, message: text, ...details });
}
