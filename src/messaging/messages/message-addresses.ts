import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type {
  AnswerBody,
  C2cMessageAddress,
  CommandRequest,
  MessageIdentity,
} from "../protocol/index.ts";
import type { ChatMessage } from "./chat-message.ts";
import { refuseUnstored } from "./unstored-messages.ts";

/** Requests about a single message, each in two forms: that for groups has "group_" before its name. */
type MessageMethod =
  | "reaction_add"
  | "reaction_del"
  | "reaction_iterate"
  | "set_key_values"
  | "get_key_values";

type Command<Method extends MessageMethod> = `openim_msg_ext_http_svc.${Method}`;

/** Resolves with nothing for messages that are neither between two people nor in a group. */
export async function askAboutMessage<Method extends MessageMethod>(
  { common }: PluginCore,
  method: Method,
  message: ChatMessage,
  details: Omit<CommandRequest<Command<Method>>, keyof C2cMessageAddress>,
  timeout?: number,
): Promise<AnswerBody<Command<Method>> | undefined> {
  refuseUnstored(message);
  const { conversationType, from, to, sequence } = message;
  const ask = (name: string, address: object) =>
    common.buildAndSendPacket({
      servcmd: `openim_msg_ext_http_svc.${name}` as Command<Method>,
      data: { ...address, ...details } as CommandRequest<Command<Method>>,
      timeout,
    });
  if (conversationType === TYPES.CONV_C2C) {
    return ask(method, { From_Account: from, To_Account: to, MsgKey: messageKeyOf(message) });
  }
  if (conversationType === TYPES.CONV_GROUP) {
    return ask(`group_${method}`, { GroupId: to, MsgSeq: sequence });
  }
  return undefined;
}

export function messageKeyOf({ clientSequence, random, time }: ChatMessage): string {
  return `${clientSequence}_${random}_${time}`;
}

/** The ID of the message that a push is about. */
export function messageIDOf({
  TinyId = "",
  MsgClientTime = 0,
  MsgRandom = 0,
}: Partial<MessageIdentity>): string {
  return `${TinyId}-${MsgClientTime}-${MsgRandom}`;
}
