import type { ChatMessage, ChatResponse, CreateMessageOptions } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { ModifyMessageErrorCode } from "../engine/error-codes.ts";
import type { MessageList } from "./message-list.ts";
import type { NewMessageOptions, SendOptions, SentMessage } from "./message-options.ts";
import { addReply, getRootID, quoteIn } from "./quotes-and-replies.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
type FileOperation =
  | "createImageMessage"
  | "createAudioMessage"
  | "createVideoMessage"
  | "createFileMessage";

/** The client's codes for what needs a log-in, and for requests that a lost one has ended. */
const LOST_LOGIN_CODES: readonly unknown[] = [2024, 3005];

/** So often a message waits for a new log-in. */
const MAX_LOST_LOGINS = 3;

/** Smaller steps of an upload are not shown. */
const PROGRESS_STEP = 0.1;

/** Sends messages and changes sent ones, and shows in the list what becomes of them. */
export class MessageSending extends ClientAccess {
  private readonly onTheWay = new Set<ChatMessage>();

  constructor(private readonly messageList: MessageList) {
    super();
  }

  /** The client knows nothing of them until the service has answered. */
  getOnTheWay(conversationID: string): ChatMessage[] {
    return [...this.onTheWay].filter((message) => message.conversationID === conversationID);
  }

  /** What the user who leaves has sent may not have ended yet. */
  forgetUser(): void {
    this.onTheWay.clear();
  }

  /** The peer or group of the open conversation. */
  getCurrentConvInfo(): { to: string; conversationType: string } {
    const { conversationID = "", type = "" } =
      this.store.getData("conversation", "currentConversation") ?? {};
    return { to: conversationID.replace(type, ""), conversationType: type };
  }

  /** The message is in the list before the client is asked. */
  async sendMessage(message: ChatMessage, sendOptions?: SendOptions): Answer<SentMessage> {
    this.messageList.update([message], "send");
    return this.settle(message, () => this.client.sendMessage(message, sendOptions));
  }

  /** Makes a message for the open conversation, unless the options name another one, and sends it. */
  async send<Payload>(
    options: NewMessageOptions<Payload>,
    create: (options: CreateMessageOptions<Payload>) => ChatMessage,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    const complete = { ...this.getCurrentConvInfo(), ...options };
    const userID = this.getEngine().getMyUserID();
    let message: ChatMessage;
    try {
      message = create(complete);
    } catch (error) {
      // Some kinds of messages can only be made by somebody who is logged in.
      if (!(await this.canGoOn(userID, error))) throw error;
      message = create(complete);
    }
    return this.sendMessage(message, sendOptions);
  }

  /** Sends with the message that the user has chosen to quote or to reply to. */
  async sendWithQuote<Payload>(
    options: NewMessageOptions<Payload>,
    create: (options: CreateMessageOptions<Payload>) => ChatMessage,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    const quote = this.store.getData("chat", "quoteMessage");
    const { message: quoted, type } = quote;
    const { cloudCustomData: given = "" } = options;
    const cloudCustomData = quoted && type ? quoteIn(given, quoted, type) : given;
    const answer = await this.send({ ...options, cloudCustomData }, create, sendOptions);

    if (quoted && type === "reply") void this.addToThread(quoted);
    // By now the user may have chosen the next message to quote.
    if (this.store.getData("chat", "quoteMessage") === quote) {
      this.store.reset("chat", ["quoteMessage"], true);
    }
    return answer;
  }

  async sendFile(
    operation: FileOperation,
    options: NewMessageOptions<{ file: unknown }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    const message: ChatMessage = this.ask(operation, {
      ...this.getCurrentConvInfo(),
      ...options,
      onProgress: (progress) => this.handleProgress(message.ID, progress),
    });
    return this.sendMessage(message, sendOptions);
  }

  async modifyMessage(message: ChatMessage): Answer<SentMessage> {
    try {
      const answer = await this.client.modifyMessage(message);
      this.messageList.update([answer.data.message], "edit");
      return answer;
    } catch (error) {
      this.takeBackChanges(message);
      warnOfRefusedChange(error);
      throw error;
    }
  }

  async revokeMessage(message: ChatMessage): Answer<SentMessage> {
    const answer = await this.ask("revokeMessage", message);
    this.messageList.update([answer.data.message], "edit");
    return answer;
  }

  async deleteMessage(messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }> {
    const answer = await this.ask("deleteMessage", messages);
    this.messageList.update(answer.data.messageList, "edit");
    return answer;
  }

  async resendMessage(message: ChatMessage): Answer<SentMessage> {
    message.status = "unSend";
    const model = this.store.getMessageModel(message.ID);
    if (model) model.progress = 0;
    this.messageList.update([message], "resend");
    return this.settle(message, () => this.sendAgain(message));
  }

  /** Without the plug-in for it, the client can do the same for messages that it can send at all. */
  private async sendAgain(message: ChatMessage): Answer<SentMessage> {
    if (Reflect.get(this.client, "resendMessage")) return this.ask("resendMessage", message);

    message.isResend = true;
    return this.client.sendMessage(message);
  }

  /** Shows the message as sent or failed, whatever the client says of it. */
  private async settle(message: ChatMessage, send: () => Answer<SentMessage>): Answer<SentMessage> {
    let answer: ChatResponse<SentMessage>;
    this.onTheWay.add(message);
    try {
      answer = await this.sendThroughLogins(message, send);
    } catch (error) {
      // A refusal without the message would leave it on its way for ever.
      const failed = Object.assign(getFailedMessage(error) ?? message, { status: "fail" });
      this.messageList.update([failed], "edit");
      throw error;
    } finally {
      this.onTheWay.delete(message);
    }
    this.messageList.update([answer.data.message], "answered");
    return answer;
  }

  /**
   * Should the log-in be lost, the message waits until it is renewed. The service may have taken it already: it takes
   * each message once, and says when it did.
   */
  private async sendThroughLogins(
    message: ChatMessage,
    send: () => Answer<SentMessage>,
  ): Answer<SentMessage> {
    const userID = this.getEngine().getMyUserID();
    for (let loginsLeft = MAX_LOST_LOGINS; ; loginsLeft -= 1) {
      try {
        return await (loginsLeft < MAX_LOST_LOGINS ? this.sendAgain(message) : send());
      } catch (error) {
        message.status = "unSend";
        if (loginsLeft === 0 || !(await this.canGoOn(userID, error))) throw error;
      }
    }
  }

  private async canGoOn(userID: string, error: unknown): Promise<boolean> {
    const { code } = (error ?? {}) as { code?: unknown };
    return LOST_LOGIN_CODES.includes(code) && this.getEngine().waitForRenewedLogin(userID);
  }

  private handleProgress(messageID: string, progress: number): void {
    const model = this.store.getMessageModel(messageID);
    if (!model || (progress < model.progress + PROGRESS_STEP && progress !== 1)) return;

    model.progress = progress;
    this.messageList.update([model], "edit");
  }

  /** Counts the reply in the first message of its thread, for everybody, if the client still has that message. */
  private async addToThread(repliedTo: ChatMessage): Promise<void> {
    try {
      const rootMessage = this.ask("findMessage", getRootID(repliedTo));
      const cloudCustomData = rootMessage && addReply(rootMessage, repliedTo);
      if (!cloudCustomData) return;

      rootMessage.cloudCustomData = cloudCustomData;
      await this.modifyMessage(rootMessage);
    } catch (error) {
      console.warn(`QEPChatService: ${repliedTo.ID} was replied to outside its thread:`, error);
    }
  }

  /** The caller has changed the message itself. The list still knows what others see. */
  private takeBackChanges(message: ChatMessage): void {
    const model = this.store.getMessageModel(message.ID);
    if (!model) return;

    const { type, payload, cloudCustomData } = model;
    Object.assign(message, { type, payload, cloudCustomData });
  }
}

function getFailedMessage(error: unknown): ChatMessage | undefined {
  return (error as { data?: { message?: ChatMessage } } | undefined)?.data?.message;
}

function warnOfRefusedChange(error: unknown): void {
  const { code, data } = error as { code?: number; data?: { message?: ChatMessage } };
  const { MSG_MODIFY_CONFLICT } = ModifyMessageErrorCode;
  const reason = Object.values(ModifyMessageErrorCode).find((known) => known.code === code);
  if (reason === MSG_MODIFY_CONFLICT) {
    console.warn(`${reason.message} data.message: `, data?.message);
  } else if (reason) console.warn(reason.message);
}
