/*
 * Makes text messages that mention members of a group. `installMentions` registers the method
 * together with the rules for its parameters, where `checkPayload` judges the text and the list.
 * The text message itself comes from the core's own `createTextMessage`, and a mention only sets
 * two more fields on the finished message.
 */
import type { CreateMessageOptions } from "../chat-instance.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "./chat-message.ts";
import { REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

interface MentioningText {
  readonly text: string;
  /** User IDs, and `TYPES.MSG_AT_ALL` for everybody in the group. */
  readonly atUserList?: readonly string[];
}

export function installMentions(core: PluginCore): void {
  core.helper.registerApi({ apiName: "createTextAtMessage", context: new Mentions(core) });
  core.helper.registerValidateConfig({
    auth: { createTextAtMessage: true },
    params: {
      createTextAtMessage: {
        to: REQUIRED_TEXT,
        conversationType: REQUIRED_TEXT,
        payload: { ...REQUIRED_RECORD, customValidator: checkPayload },
      },
    },
  });
}

export class Mentions {
  constructor(private readonly core: PluginCore) {}

  /** Makes a text that tells members of a group that it is meant for them. */
  createTextAtMessage(options: CreateMessageOptions<MentioningText>): ChatMessage {
    const message = this.core.apiMap.createTextMessage(options);
    const { atUserList } = options.payload;
    // Without a list the result stays a plain text message. An empty list is no such case: it
    // leaves two empty lists on the message.
    if (!message || !atUserList) return message;

    message.atUserList = [...atUserList];
    // The list ["bob", TYPES.MSG_AT_ALL] becomes [{ GroupAtAllFlag: 0, GroupAt_Account: "bob" }, {
    // GroupAtAllFlag: 1 }], so the entry for everybody names no account.
    message._groupAtInfoList = atUserList.map((userID) =>
      userID === TYPES.MSG_AT_ALL
        ? { GroupAtAllFlag: 1 }
        : { GroupAtAllFlag: 0, GroupAt_Account: userID },
    );
    return message;
  }
}

/** Answers true, or what is wrong. */
function checkPayload({ text, atUserList }: { text?: unknown; atUserList?: unknown }) {
  if (typeof text !== "string" || text === "") return "payload.text is invalid.";
  return (
    atUserList === undefined ||
    Array.isArray(atUserList) ||
    "atUserList should be an array or undefind."
  );
}
