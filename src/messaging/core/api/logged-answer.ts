import type { ChatResponse } from "../../records.ts";

/** An operation's answer with a note for the report log, which the caller never sees. */
export function answerWithLog<Data>(
  data: Data,
  message: string,
  moreMessage = "",
): ChatResponse<Data> {
  const successLog = { message, moreMessage };
  return { code: 0, data, successLog } as ChatResponse<Data>;
}
