/*
 * Sends a list of messages to a list of conversations in one of two ways. Without `needMerge`,
 * each pair of target and message gets a forward message of its own; with it, each target gets one
 * merger message that holds the whole list, a title and an abstract. Client operations create the
 * messages, and the injected `sending` sends them. The answers follow the order of the targets,
 * and a single rejected send rejects the whole call.
 */
import { payloadOf, TYPES, type ChatMessage, type ChatResponse } from "#messaging";
import type { TextKey } from "#texts";

import { ClientAccess } from "../engine/client-access.ts";
import { MessageModel } from "../models/message-model.ts";
import { messageKindOf } from "./message-kinds.ts";
import type {
  ConversationID,
  ForwardOptions,
  ForwardTarget,
  SendOptions,
  SentMessage,
} from "./message-options.ts";
import type { MessageSending } from "./send-message.ts";

type MergeInfo = NonNullable<ForwardOptions["mergeInfo"]>;

const TEXT_LENGTH_IN_ABSTRACT = 20;
/** An emoji is one of them. */
const CHARACTERS = /\[QEPEmoji_\w+\]|./gsu;

/** Sends messages on to other conversations, one by one or all in one. */
export class MessageForwarding extends ClientAccess {
  constructor(private readonly sending: MessageSending) {
    super();
  }

  async sendForwardMessage(
    targets: readonly ForwardTarget[],
    entries: readonly (ChatMessage | MessageModel)[],
    options: ForwardOptions = {},
  ): Promise<ChatResponse<SentMessage>[]> {
    const messages = entries.map((entry) =>
      entry instanceof MessageModel ? entry.getMessage() : entry,
    );
    const { needMerge = false, params = {}, mergeInfo = {}, ...sendOptions } = options;
    if (needMerge) return this.sendMerged(targets, messages, { mergeInfo, params, sendOptions });

    return Promise.all(
      targets.flatMap((target) =>
        messages.map(async (payload) => {
          // `params` may replace the address but not the payload, which comes last.
          const copy = { ...addressOf(target), ...params, payload };
          // Options can be keyed by conversation ID. A target's own entry replaces the common
          // options as a whole; the two aren't merged.
          const ownOptions = sendOptions[target.conversationID as ConversationID];
          const message = this.ask("createForwardMessage", copy);
          return this.sending.sendMessage(message, ownOptions ?? sendOptions);
        }),
      ),
    );
  }

  private async sendMerged(
    targets: readonly ForwardTarget[],
    messageList: readonly ChatMessage[],
    {
      mergeInfo,
      params,
      sendOptions,
    }: { mergeInfo: MergeInfo; params: object; sendOptions: SendOptions },
  ): Promise<ChatResponse<SentMessage>[]> {
    // Built once and shared by all targets. An empty title, abstract list or compatible text in
    // `mergeInfo` counts as not given.
    const payload = {
      messageList,
      title: mergeInfo.title || (await this.createTitle(messageList[0])),
      abstractList: mergeInfo.abstractList?.length
        ? mergeInfo.abstractList
        : messageList.map((message) => this.describe(message)),
      compatibleText:
        mergeInfo.compatibleText ||
        this.t("QEPChat.请使用2.10.1或以上版本的即时通信客户端查看此消息"),
    };
    return Promise.all(
      targets.map(async (target) => {
        // Here `params` comes last, so it may replace the payload too.
        const message = this.ask("createMergerMessage", {
          ...addressOf(target),
          payload,
          ...params,
        });
        return this.sending.sendMessage(message, sendOptions);
      }),
    );
  }

  private async createTitle(first: ChatMessage): Promise<string> {
    if (first.conversationType === TYPES.CONV_GROUP) return this.t("QEPChat.群聊的聊天记录");

    const { nick, from, to = "" } = first;
    // A failed lookup and an empty nick both end in the user ID. With nick "Ann" and a nameless
    // peer "bob", the Chinese title is "Ann 和 bob 的聊天记录".
    const peerName = (await this.findNick(to)) || to;
    return [nick || from, this.t("QEPChat.和"), peerName, this.t("QEPChat.的聊天记录")].join(" ");
  }

  private async findNick(userID: string): Promise<string | undefined> {
    try {
      const { data } = await this.getEngine().QEPUser.getUserProfile({ userIDList: [userID] });
      return data[0]?.nick;
    } catch {
      // The user ID stands in its place.
      return undefined;
    }
  }

  private describe(message: ChatMessage): string {
    const { text = "" } = payloadOf(message, TYPES.MSG_TEXT) ?? {};
    // An emoji key counts as one character, so the cut after 20 never leaves half a key. Empty
    // text matches nothing and gives no words.
    const words = text.match(CHARACTERS)?.slice(0, TEXT_LENGTH_IN_ABSTRACT).join("");
    const { nameInForward } = messageKindOf(message.type);
    return `${message.nick || message.from}: ${nameInForward ? this.t(nameInForward) : (words ?? "")}`;
  }

  private t(key: TextKey): string {
    return this.getEngine().QEPTranslate.t(key) || key;
  }
}

function addressOf({ conversationID, type }: ForwardTarget) {
  // Only the first occurrence of the type is removed: "GROUPteam" of type "GROUP" becomes "team".
  return { to: conversationID.replace(type, ""), conversationType: type };
}
