import { parseRecord, type JsonRecord } from "#common";
import { payloadOf, TYPES } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import type { MessageModel } from "../models/message-model.ts";

type PossibleNotice = Pick<MessageModel, "type" | "payload">;

const TYPING_TIME_MS = 30_000;

/** The notice that somebody is typing travels as a custom message with these values. */
const TypingConstants = {
  BUSINESS_ID: "user_typing_status",
  STATUS_START: 1,
  STATUS_END: 0,
  VERSION: 1,
  ACTION_START_ID: 14,
  ACTION_END_ID: 0,
  ACTION_START: "EIMAMSG_InputStatus_Ing",
  ACTION_END: "EIMAMSG_InputStatus_End",
  NEED_TYPING: 1,
} as const;

/**
 * Tells the peer of a one-to-one chat that the user is typing, and shows when the peer is. The notices travel
 * as messages that only reach people who are online, and are never shown as messages.
 */
export class TypingHandler extends ClientAccess {
  /** Who has been told last that the user is typing. */
  private typingTo = "";
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** Only a peer who has written a moment ago is told of the beginning. */
  sendTyping(isStart: boolean): void {
    if (!this.isBetweenTwo()) return;
    if (!isStart) {
      this.sendTypingEnd();
      return;
    }

    const list = this.store.getData("chat", "messageList");
    const received = list.findLast(({ flow }) => flow === "in");
    if (!received || this.getServerTime() - received.time * 1000 > TYPING_TIME_MS) return;

    const conversationID = this.store.getData("conversation", "currentConversationID");
    this.typingTo = conversationID.slice(TYPES.CONV_C2C.length);
    void this.sendTypingMessage(isStart, this.typingTo);
  }

  sendTypingEnd(): void {
    if (this.typingTo) void this.sendTypingMessage(false, this.typingTo);
    this.typingTo = "";
  }

  /** The batch without its notices. The last message tells whether the peer is typing now. */
  filterTypingMessage<Message extends PossibleNotice & Pick<MessageModel, "flow">>(
    messages: readonly Message[],
  ): Message[] {
    const last = messages.at(-1);
    const isShown = this.store.getData("application", "enableTyping") && this.isBetweenTwo();
    if (last?.flow === "in" && isShown) this.handleNotice(readNotice(last));
    return messages.filter((message) => !isTypingNotice(message));
  }

  clearTypingStatus(): void {
    clearTimeout(this.timer);
    if (this.store.getData("chat", "typingStatus"))
      this.store.update("chat", "typingStatus", false);
  }

  /** In a group, a member's notices would take the place of its name. */
  private isBetweenTwo(): boolean {
    const conversationID = this.store.getData("conversation", "currentConversationID");
    return conversationID.startsWith(TYPES.CONV_C2C);
  }

  private handleNotice(notice: JsonRecord | undefined): void {
    if (!notice) return;

    const { STATUS_START, ACTION_START_ID } = TypingConstants;
    const isStart = notice.typingStatus === STATUS_START || notice.userAction === ACTION_START_ID;
    if (!isStart) {
      this.clearTypingStatus();
      return;
    }
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.clearTypingStatus(), TYPING_TIME_MS);
    if (!this.store.getData("chat", "typingStatus"))
      this.store.update("chat", "typingStatus", true);
  }

  private async sendTypingMessage(isStart: boolean, to: string): Promise<void> {
    const { BUSINESS_ID, VERSION, NEED_TYPING } = TypingConstants;
    const data = {
      businessID: BUSINESS_ID,
      typingStatus: isStart ? TypingConstants.STATUS_START : TypingConstants.STATUS_END,
      version: VERSION,
      userAction: isStart ? TypingConstants.ACTION_START_ID : TypingConstants.ACTION_END_ID,
      actionParam: isStart ? TypingConstants.ACTION_START : TypingConstants.ACTION_END,
    };
    const options = {
      to,
      conversationType: TYPES.CONV_C2C,
      payload: { data: JSON.stringify(data), description: "", extension: "" },
      cloudCustomData: JSON.stringify({
        messageFeature: { needTyping: NEED_TYPING, version: VERSION },
      }),
    };
    try {
      await this.getEngine().QEPChat.sendCustomMessage(options, { onlineUserOnly: true });
    } catch (error) {
      console.debug(`QEPChatService.sendTyping to ${to} failed: ${error}`);
    }
  }
}

/** Whether a message only tells that somebody types, or has stopped: it is no news for the user. */
export function isTypingNotice(message: PossibleNotice): boolean {
  return readNotice(message) !== undefined;
}

function readNotice(message: PossibleNotice): JsonRecord | undefined {
  const data = parseRecord(payloadOf(message, TYPES.MSG_CUSTOM)?.data);
  return data?.businessID === TypingConstants.BUSINESS_ID ? data : undefined;
}
