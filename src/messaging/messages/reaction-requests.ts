/*
 * Sends the user's requests about reactions to the service and shapes the answers for the
 * application. Adding and removing share one path, which sets the user's own mark before the
 * request and puts the earlier one back on failure. Lookups for many messages go out in chunks,
 * and the results are matched to their messages by key or sequence. The marks live in the
 * Reactions object that is handed in, so that its push handling sees what is done here.
 */
import { chunk } from "es-toolkit";
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import {
  MAX_MESSAGES_WITH_REACTIONS,
  MAX_USERS_PER_PAGE,
  type ReactionsAnswer,
} from "../protocol/index.ts";
import type { ChatResponse, MessageReaction, UserProfile } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { askAboutMessage, messageKeyOf } from "./message-addresses.ts";
import type { Reactions } from "./reactions.ts";

const USUAL_USERS_PER_REACTION = 10;

interface ReactionsOfMessage {
  readonly messageID: string;
  readonly reactionList: readonly MessageReaction[];
}

/** Adds, removes and looks up reactions to messages. */
export class ReactionRequests {
  constructor(
    private readonly core: PluginCore,
    private readonly reactions: Reactions,
  ) {}

  async addMessageReaction(
    message: ChatMessage,
    reactionID: string,
  ): Promise<ChatResponse<undefined>> {
    const reaction = { Reaction: reactionID, Add_Account: [this.core.common.getCurrentUserID()] };
    return this.change("addMessageReaction", message, reactionID, () =>
      askAboutMessage(this.core, "reaction_add", message, reaction, LONG_BREAK_MS),
    );
  }

  async removeMessageReaction(
    message: ChatMessage,
    reactionID: string,
  ): Promise<ChatResponse<undefined>> {
    const reaction = { Reaction: reactionID, Del_Account: [this.core.common.getCurrentUserID()] };
    return this.change("removeMessageReaction", message, reactionID, () =>
      askAboutMessage(this.core, "reaction_del", message, reaction, LONG_BREAK_MS),
    );
  }

  /** Looks up who gave one reaction, page by page. */
  async getAllUserListOfMessageReaction({
    message,
    reactionID,
    nextSeq = 0,
    count,
  }: {
    readonly message: ChatMessage;
    readonly reactionID: string;
    readonly nextSeq?: number;
    readonly count?: number;
  }): Promise<ChatResponse<{ userList: UserProfile[]; nextSeq: number; isCompleted: boolean }>> {
    try {
      // A count of 150 is cut to 100, while a missing count stays undefined.
      const answer = await askAboutMessage(this.core, "reaction_iterate", message, {
        Reaction: reactionID,
        NextSeq: nextSeq,
        Count: count && Math.min(count, MAX_USERS_PER_PAGE),
      });
      // A missing NextSeq counts as 0, which marks the last page. Any other value is what the
      // caller passes as nextSeq to go on.
      const { Reaction_Account: userIDList = [], NextSeq = 0 } = answer ?? {};
      const userList = await this.reactions.fetchProfiles(userIDList);
      return { code: 0, data: { userList, nextSeq: NextSeq, isCompleted: NextSeq === 0 } };
    } catch (error) {
      throw toChatError("getAllUserListOfMessageReaction", error);
    }
  }

  /** All messages are of one conversation. */
  async getMessageReactions({
    messageList,
    maxUserCountPerReaction: Count = USUAL_USERS_PER_REACTION,
  }: {
    readonly messageList: readonly ChatMessage[];
    readonly maxUserCountPerReaction?: number;
  }): Promise<ChatResponse<{ resultList: ReactionsOfMessage[] }>> {
    // Filled by requestReactions over all chunks and read once all answers are in.
    const messageIDs = new Map<string | number | undefined, string>();
    const results: ReactionsAnswer["Results"] = [];
    // Online-only messages are left out, so resultList can be shorter than messageList. If none
    // remain, no request is sent.
    const stored = messageList.filter(({ _onlineOnlyFlag }) => !_onlineOnlyFlag);
    // One request after another keeps the results in the order of the chunks: 101 messages make
    // one request for 100 and one for 1.
    for (const messages of chunk(stored, MAX_MESSAGES_WITH_REACTIONS)) {
      const answer = await this.requestReactions(messages, Count, messageIDs);
      results.push(...answer.Results);
    }
    // The reactions of all messages are flattened into one list, so that one profile lookup serves
    // them all.
    const described = await this.reactions.describe(
      results.flatMap(({ ReactionList }) => ReactionList),
    );

    // Runs through the flat list in step with the nested loops below. If the first message has two
    // reactions and the second has one, they take entries 0 and 1, then 2. Leaving out a reaction
    // in the loops without counting it would give the later ones wrong details.
    let index = 0;
    const resultList = results.map(({ MsgKey, MsgSeq, ReactionList }) => {
      // One-to-one results are found by key, group results by sequence. A result that fits neither
      // gets an empty ID and sets no mark.
      const messageID = messageIDs.get(MsgKey) ?? messageIDs.get(MsgSeq) ?? "";
      const reactionList = ReactionList.map(({ Reaction, ReactedByMe }) => {
        const reactedByMyself = ReactedByMe === 1;
        // Keeps the service's word for later summary pushes, which do not carry it.
        if (messageID) this.reactions.markOwn(messageID, Reaction, reactedByMyself);
        return { ...described[index++], reactedByMyself };
      });
      return { messageID, reactionList };
    });
    return { code: 0, data: { resultList } };
  }

  /** Notes which message each key or sequence stands for. */
  private async requestReactions(
    messages: readonly ChatMessage[],
    Count: number,
    messageIDs: Map<string | number | undefined, string>,
  ): Promise<ReactionsAnswer> {
    const { buildAndSendPacket } = this.core.common;
    // The first message speaks for the whole chunk, which is why the messages must share a
    // conversation. A chunk has at least one message, so there is a first.
    const [{ conversationType, from, to = "" }] = messages;
    if (conversationType === TYPES.CONV_C2C) {
      for (const message of messages) messageIDs.set(messageKeyOf(message), message.ID);
      const MsgKeyList = messages.map(messageKeyOf);
      return buildAndSendPacket({
        servcmd: "openim_msg_ext_http_svc.reaction_multi_stat",
        data: { From_Account: from ?? "", To_Account: to, MsgKeyList, Count },
      });
    }
    if (conversationType === TYPES.CONV_GROUP) {
      for (const { sequence, ID } of messages) messageIDs.set(sequence, ID);
      const MsgSeqList = messages.map(({ sequence }) => sequence);
      return buildAndSendPacket({
        servcmd: "openim_msg_ext_http_svc.group_reaction_multi_stat",
        data: { GroupId: to, MsgSeqList, Count },
      });
    }
    // Other conversation types lead to an empty result without a request.
    return { Results: [] };
  }

  /** The mark comes first: the service's summary may arrive before its answer is handled. */
  private async change(
    operation: "addMessageReaction" | "removeMessageReaction",
    { ID, conversationID }: ChatMessage,
    reactionID: string,
    request: () => Promise<unknown>,
  ): Promise<ChatResponse<undefined>> {
    const moreMessage = `conversationID:${conversationID} messageID:${ID} reactionID:${reactionID}`;
    // The earlier mark may be undefined, if this client had not heard of the reaction, and goes
    // back as undefined after a failure.
    const before = this.reactions.markOwn(ID, reactionID, operation === "addMessageReaction");
    try {
      await request();
      return answerWithLog(undefined, moreMessage);
    } catch (error) {
      this.reactions.markOwn(ID, reactionID, before);
      throw toChatError(operation, error, { moreMessage });
    }
  }
}
