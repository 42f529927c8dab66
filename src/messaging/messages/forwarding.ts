/*
 * Builds a new message around a copy of the first element of an existing one. The original arrives
 * as the payload, the remaining options go to the message factory, and the element is put in
 * afterwards. The result is handed back to the caller, not sent.
 */
import type { CreateMessageOptions } from "../chat-instance.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { deepCopyWithMethods } from "../core/utils/deep-copy.ts";
import type { ChatMessage, MessageOptions } from "./chat-message.ts";
import { REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

const GROUP_TIP_NOT_FORWARDED = 2453;
const NOTHING_TO_FORWARD = 2454;

export function installForwarding(core: PluginCore): void {
  core.helper.registerApi({ apiName: "createForwardMessage", context: new Forwarding(core) });
  core.helper.registerValidateConfig({
    auth: { createForwardMessage: true },
    params: {
      createForwardMessage: {
        to: REQUIRED_TEXT,
        conversationType: {
          ...REQUIRED_TEXT,
          // Compares beginnings, not whole values, and answers either true or the text of the
          // error.
          customValidator: (type: string) =>
            [TYPES.CONV_C2C, TYPES.CONV_GROUP].some((known) => type.startsWith(known)) ||
            "conversationType is invalid.",
        },
        payload: REQUIRED_RECORD,
      },
    },
  });
}

export class Forwarding {
  constructor(private readonly core: PluginCore) {}

  /** Makes a message with the same content for somebody else. Who wrote it, and when, stays behind. */
  createForwardMessage({
    payload: original,
    ...options
  }: CreateMessageOptions<ChatMessage>): ChatMessage {
    // The optional calls let a payload without getElements, or with an empty list, end in the
    // refusal below instead of a TypeError.
    const element = original.getElements?.()?.[0];
    if (!element) throw refuse(NOTHING_TO_FORWARD);
    // Checked second, so a group tip without elements is refused with 2454, not 2453.
    if (original.type === TYPES.MSG_GRP_TIP) throw refuse(GROUP_TIP_NOT_FORWARDED);

    const from = this.core.common.getCurrentUserID();
    // The sender stands after the spread, so one among the options can't replace the current user.
    // The payload is not among these options: the destructuring has taken it out.
    const message = this.core.message.messageFactory.createMessage({
      ...(options as MessageOptions),
      from,
    });
    message.setRelayFlag(true);
    // A copy: whoever edits the forwarded message must not change the original with it.
    message.setElement(deepCopyWithMethods(element));
    return message;
  }
}

function refuse(code: number): ChatError {
  return new ChatError({ functionName: "createForwardMessage", code });
}
