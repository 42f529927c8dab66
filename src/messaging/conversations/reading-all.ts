/*
 * Reads the unread conversations of the wanted kinds with a single request. Conversations come
 * from the list and group positions from `SetMessageRead`, whose `takeReadAll` then applies the
 * answer. No local state changes before that answer, so a failed request leaves counts and flags
 * as they were.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ReadAllMessagesAnswer } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import type { SetMessageRead } from "./read-state.ts";

/** Marks all conversations as read at once. Loaded when somebody does so. */
export class ReadingAll {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
    private readonly readState: SetMessageRead,
  ) {}

  /** The scope is one of the `READ_ALL_…` of `TYPES`. */
  async setAllMessageRead({ scope = TYPES.READ_ALL_MSG }: { scope?: string } = {}): Promise<
    Pick<ChatResponse<never>, "code">
  > {
    const unread = [...this.list.getAllConversations()].filter(
      ({ unreadCount }) => unreadCount > 0,
    );
    // `READ_ALL_MSG` matches both kinds, a narrower scope only its own. A scope that is none of
    // the three matches nothing, so the call ends with code 0 and no request.
    const isWanted = (type: string, scopeOfType: string) => (conversation: ChatConversation) =>
      conversation.type === type && (scope === scopeOfType || scope === TYPES.READ_ALL_MSG);
    // One-to-one conversations need just a flag, as the request covers them together; groups are
    // sent one by one with their sequence.
    const hasOneToOne = unread.some(isWanted(TYPES.CONV_C2C, TYPES.READ_ALL_C2C_MSG));
    const groups = unread.filter(isWanted(TYPES.CONV_GROUP, TYPES.READ_ALL_GROUP_MSG));
    if (!hasOneToOne && groups.length === 0) return { code: 0 };

    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "openim.read_all_unread_msg",
        data: {
          C2CReadAllMsg: hasOneToOne ? 1 : 0,
          GroupReadInfo: groups.map((conversation) => ({
            GroupId: conversation.conversationID.slice(TYPES.CONV_GROUP.length),
            MsgSeq: this.readState.getNewestMark(conversation).sequence ?? 0,
          })),
        },
      });
      this.readState.takeReadAll(answer);
      // Refused groups do not make the call fail; they are only described for the log.
      return answerWithLog(undefined, `scope:${scope}`, describeRefusals(answer));
    } catch (error) {
      throw toChatError("setAllMessageRead", error, { moreMessage: `scope:${scope}` });
    }
  }
}

/**
 * A group `g1` refused at sequence 7 with code 10 becomes `g1-7-10`; further refusals follow after
 * a comma. A missing array counts as no refusals.
 */
function describeRefusals({ GroupReadInfoArray: groups }: ReadAllMessagesAnswer): string {
  return (groups ?? [])
    .filter(({ RetCode: code }) => code !== 0)
    .map(({ GroupId, MsgSeq, RetCode }) => `${GroupId}-${MsgSeq}-${RetCode}`)
    .join(",");
}
