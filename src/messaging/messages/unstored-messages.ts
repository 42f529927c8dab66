import { ChatError } from "../core/errors/chat-error.ts";
import { ErrorCode } from "../protocol/index.ts";
import type { ChatMessage } from "./chat-message.ts";

/**
 * What only those online were sent is kept nowhere. In a group it has the number of the stored message before it, which
 * a request would hit in its place.
 */
export function refuseUnstored({ _onlineOnlyFlag }: ChatMessage): void {
  if (_onlineOnlyFlag) throw new ChatError({ code: ErrorCode.MESSAGE_NOT_FOUND });
}
