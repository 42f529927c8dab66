import {
  messageKindOf,
  payloadOf,
  QEPChatEngine,
  type MessageModel,
  type StoreState,
} from "#chat-engine";

import { translate } from "../../shared/translate.ts";
import { emojiKeysToNames } from "./emoji/emoji-text.ts";

type Summarized = Pick<
  MessageModel | StoreState["chat"]["newMessageList"][number],
  "nick" | "from" | "type" | "payload"
>;

const { TYPES } = QEPChatEngine.getInstance();

/** Who has written a message, and its words or what kind it is, in one line. */
export function summarizeMessage(message: Summarized): string {
  const words = payloadOf(message, TYPES.MSG_TEXT)?.text;
  const summary =
    words === undefined
      ? translate(messageKindOf(message.type).nameInNotice ?? "QEPChat.消息")
      : emojiKeysToNames(words);
  return `${message.nick || message.from}: ${summary}`;
}
