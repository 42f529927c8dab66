/*
 * Works out the look of a message's bubble from the message, from the traits of its kind that
 * findMessageElement gives, and from whether its audio was played. It keeps no state, so the
 * result holds only for the values passed in.
 */
import { QEPChatEngine, type MessageModel } from "#chat-engine";

import { translate } from "../../../shared/translate.ts";
import { findMessageElement } from "../message-elements/message-elements.ts";

/** What a bubble looks like, and what it shows beside the message itself. */
interface BubbleLook {
  readonly isOwn: boolean;
  readonly isSenderNamed: boolean;
  /** A picture fills its bubble to the edge. */
  readonly isTight: boolean;
  readonly isUnplayed: boolean;
  /**
   * Risky content counts as failed whatever the status says.
   */
  readonly isFailed: boolean;
  /**
   * Stays false for kinds without a spinner, even while they are unsent.
   */
  readonly isSending: boolean;
  readonly isPictureHidden: boolean;
  readonly riskText: string;
}

const { TYPES } = QEPChatEngine.getInstance();

export function describeBubble(message: Partial<MessageModel>, isAudioPlayed: boolean): BubbleLook {
  const { type, flow, status, hasRiskContent = false, reactionList = [] } = message;
  const { isTight = false, hasSpinner = false, isPicture = false } = findMessageElement(message);
  const isOwn = flow === "out";
  // An entry whose count has dropped to 0 may still be in the list, and must not take the tight
  // look from a picture.
  const hasReactions = reactionList.some(({ totalUserCount }) => totalUserCount !== 0);
  return {
    isOwn,
    isSenderNamed: !isOwn && message.conversationType === TYPES.CONV_GROUP,
    isTight: !hasReactions && isTight,
    isUnplayed: flow === "in" && status === "success" && type === TYPES.MSG_AUDIO && !isAudioPlayed,
    isFailed: status === "fail" || hasRiskContent,
    isSending: status === "unSend" && hasSpinner,
    isPictureHidden: hasRiskContent && isPicture,
    riskText: hasRiskContent ? riskText(message) : "",
  };
}

/**
 * The direction is asked before the type: the user's own risky audio reads as not sent, somebody
 * else's as not to be listened to.
 */
function riskText({ flow, type }: Partial<MessageModel>): string {
  const consequence =
    flow === "out"
      ? "QEPChat.发送失败"
      : type === TYPES.MSG_AUDIO
        ? "QEPChat.无法收听"
        : "QEPChat.无法查看";
  return `${translate("QEPChat.涉及敏感内容")}, ${translate(consequence)}`;
}
