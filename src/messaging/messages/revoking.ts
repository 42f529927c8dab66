/*
 * Asks the service to withdraw a message and then marks it as revoked on this side. The checks
 * that need no answer come first, then the request, the message store, the given object, and last
 * the name and avatar of the revoker. Whatever is refused or fails up to the request is thrown
 * before anything local has changed.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import type { RevokeMessageAnswer } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { nameRevokers } from "./revoked-messages.ts";
import { refuseUnstored } from "./unstored-messages.ts";

export class MessageRevocation {
  constructor(private readonly core: PluginCore) {}

  /** Takes a message back for everybody. */
  async revokeMessage(message: ChatMessage): Promise<ChatResponse<{ message: ChatMessage }>> {
    const functionName = "revokeMessage";
    const { type, from, to, ID, conversationID, sequence, random } = message;
    const moreMessage = `type:${type} from:${from} to:${to} ID:${ID}`;
    if (message.conversationType === TYPES.CONV_SYSTEM) {
      throw new ChatError({ functionName, message: "system message cannot be revoked" });
    }
    if (message.isRevoked) {
      throw new ChatError({ functionName, message: "message has been revoked", moreMessage });
    }

    // The refusal of an unstored message carries no function name, so it is thrown in here, where
    // the catch adds that and the details.
    try {
      refuseUnstored(message);
      const answer = await this.request(message);
      // An answer can arrive and still hold a refusal. One entry is enough because one message is
      // asked for, and a missing list or a code of 0 counts as success.
      const code = answer.RecallRetList?.[0]?.RetCode;
      if (code) throw new ChatError({ functionName, code });
    } catch (error) {
      throw toChatError(functionName, error, { moreMessage });
    }

    const revoker = this.core.common.getCurrentUserID();
    // First where it is held: those who listen there must see that it was not revoked before.
    this.core.message.messageDataHandler.revokeMessage({
      conversationID: conversationID!,
      sequence,
      random,
      revoker,
    });
    // The given object need not be the one in the store, so it is marked too. `nameRevokers` looks
    // for the profile by this `revoker`, and it catches a failed lookup, so the revocation still
    // succeeds.
    Object.assign(message, { isRevoked: true, revoker });
    await nameRevokers(this.core, [message]);
    return answerWithLog({ message }, moreMessage);
  }

  private request(message: ChatMessage): Promise<RevokeMessageAnswer> {
    const { buildAndSendPacket } = this.core.common;
    const { conversationType, from, to = "", sequence, random, time } = message;
    // A message between two users is found by its accounts, sequence, random and time, one in a
    // group by its sequence alone.
    return conversationType === TYPES.CONV_C2C
      ? buildAndSendPacket({
          servcmd: "openim.msgwithdraw",
          data: {
            MsgInfo: {
              From_Account: from ?? "",
              To_Account: to,
              MsgSeq: sequence,
              MsgRandom: random,
              MsgTimeStamp: time,
            },
          },
          timeout: LONG_BREAK_MS,
        })
      : buildAndSendPacket({
          servcmd: "group_open_http_svc.group_msg_recall",
          data: { GroupId: to, MsgSeqList: [{ MsgSeq: sequence }] },
          timeout: LONG_BREAK_MS,
        });
  }
}
