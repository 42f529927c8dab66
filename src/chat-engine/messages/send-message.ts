import {
  ERROR_CODE,
  isLostLogin,
  TYPES,
  type ChatMessage,
  type ChatResponse,
  type CreateMessageOptions,
} from "#messaging";
import { partition, pick } from "es-toolkit";

import { AwaitedReturn } from "../engine/awaited-return.ts";
import { ClientAccess } from "../engine/client-access.ts";
import { ModifyMessageErrorCode } from "../engine/error-codes.ts";
import { canBeKept } from "./kept-messages.ts";
import type { MessageList } from "./message-list.ts";
import type { NewMessageOptions, SendOptions, SentMessage } from "./message-options.ts";
import { PictureOrder } from "./picture-order.ts";
import { addReply, getRootID, quoteIn } from "./quotes-and-replies.ts";
import { UnsentMessages } from "./unsent-messages.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
type FileOperation =
  | "createImageMessage"
  | "createAudioMessage"
  | "createVideoMessage"
  | "createFileMessage";

/** So often a message waits for a new log-in. */
const MAX_LOST_LOGINS = 3;

/** Smaller steps of an upload are not shown. */
const PROGRESS_STEP = 0.1;

/** Sends messages and changes sent ones, and shows in the list what becomes of them. */
export class MessageSending extends ClientAccess {
  readonly unsent = new UnsentMessages((messages) => this.showTakenOver(messages));

  private readonly connection = new AwaitedReturn();
  private readonly pictureOrder = new PictureOrder();
  private isOffline = false;

  constructor(private readonly messageList: MessageList) {
    super();
  }

  /** At every login of the engine; the store keeps each watcher once. */
  init(): void {
    this.store.watch("user", { netStateChange: this.handleNetworkState });
  }

  handleLogin(): void {
    this.unsent.open(this.getEngine().getMyUserID());
    this.handleNetworkState(TYPES.NET_STATE_CONNECTED);
  }

  /** What the user who leaves has sent may not have ended yet. */
  forgetUser(): void {
    this.unsent.close();
    this.connection.settle(false);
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
    return this.settle(message, sendOptions, (options) =>
      this.client.sendMessage(message, options),
    );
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
    const { version } = message;
    // The caller has changed the message itself. The list still knows what others see, until the chat is left.
    const model = this.store.getMessageModel(message.ID);
    const known = model && pick(model, ["type", "payload", "cloudCustomData"]);
    try {
      const answer = await this.client.modifyMessage(message);
      this.messageList.update([answer.data.message], "edit");
      return answer;
    } catch (error) {
      // Unless somebody else's change has come meanwhile.
      if (message.version === version) Object.assign(message, known);
      this.messageList.update([message], "edit");
      warnOfRefusedChange(error);
      throw error;
    }
  }

  async revokeMessage(message: ChatMessage): Answer<SentMessage> {
    const answer = await this.ask("revokeMessage", message);
    this.messageList.update([answer.data.message], "edit");
    return answer;
  }

  /** Those that have failed are only here. */
  async deleteMessage(messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }> {
    const [failed, others] = partition(messages, ({ status }) => status === "fail");
    const messageList: ChatMessage[] = failed.map((message) =>
      Object.assign(message, { isDeleted: true }),
    );
    this.unsent.forget((message) => failed.some(({ ID }) => ID === message.ID));
    if (others.length > 0) {
      messageList.push(...(await this.ask("deleteMessage", others)).data.messageList);
    }
    this.messageList.update(messageList, "edit");
    return { code: 0, data: { messageList } };
  }

  async resendMessage(message: ChatMessage): Answer<SentMessage> {
    message.status = "unSend";
    const model = this.store.getMessageModel(message.ID);
    if (model) model.progress = 0;
    this.messageList.update([message], "resend");
    return this.settle(message, this.unsent.get(message.ID)?.options, (options) =>
      this.sendAgain(message, options),
    );
  }

  private readonly handleNetworkState = (state: string): void => {
    this.isOffline = state === TYPES.NET_STATE_DISCONNECTED;
    if (state !== TYPES.NET_STATE_CONNECTED) return;

    this.sendWaiting();
    this.connection.settle(true);
  };

  /** They leave in the order in which they were written. */
  private sendWaiting(): void {
    for (const { message, state } of this.unsent.getAll()) {
      if (state === "waiting") void this.sendLater(message);
    }
  }

  private async sendLater(message: ChatMessage): Promise<void> {
    try {
      await this.resendMessage(message);
    } catch (error) {
      console.warn(`QEPChatService: ${message.ID} could not be sent again:`, error);
    }
  }

  private showTakenOver(messages: readonly ChatMessage[]): void {
    this.messageList.update(messages, "send");
    this.sendWaiting();
  }

  /** Without the plug-in for it, the client can do the same for messages that it can send at all. */
  private async sendAgain(message: ChatMessage, options?: SendOptions): Answer<SentMessage> {
    if (Reflect.get(this.client, "resendMessage")) {
      return this.ask("resendMessage", message, options);
    }
    message.isResend = true;
    return this.client.sendMessage(message, options);
  }

  /** Shows the message as sent or failed, whatever the client says of it. */
  private async settle(
    message: ChatMessage,
    options: SendOptions | undefined,
    send: (options?: SendOptions) => Answer<SentMessage>,
  ): Answer<SentMessage> {
    let answer: ChatResponse<SentMessage>;
    const unsent = this.unsent.add(message, options);
    try {
      answer = await this.pictureOrder.send(message, options, (inOrder) =>
        this.sendThroughLogins(message, inOrder, send),
      );
    } catch (error) {
      // A refusal without the message would leave it on its way for ever.
      const failed = Object.assign(getFailedMessage(error) ?? message, { status: "fail" });
      if (unsent) this.unsent.handleFailure(unsent, failed, error);
      this.messageList.update([failed], "edit");
      throw error;
    }
    if (unsent) this.unsent.handleSent(unsent);
    this.messageList.update([answer.data.message], "answered");
    return answer;
  }

  /**
   * Should the log-in be lost, the message waits until it is renewed. The service may have taken it already: it takes
   * each message once, and says when it did.
   */
  private async sendThroughLogins(
    message: ChatMessage,
    options: SendOptions | undefined,
    send: (options?: SendOptions) => Answer<SentMessage>,
  ): Answer<SentMessage> {
    const userID = this.getEngine().getMyUserID();
    for (let loginsLeft = MAX_LOST_LOGINS; ; loginsLeft -= 1) {
      try {
        if (this.isOffline && canBeKept(message)) await this.waitForConnection();
        return await (loginsLeft < MAX_LOST_LOGINS
          ? this.sendAgain(message, options)
          : send(options));
      } catch (error) {
        message.status = "unSend";
        if (loginsLeft === 0 || !(await this.canGoOn(userID, error))) throw error;
      }
    }
  }

  /** Words must not overtake those that have waited too long, and leave when the connection is back. */
  private async waitForConnection(): Promise<void> {
    if (await this.connection.wait()) return;

    const error = new Error("There is no connection to the service.");
    throw Object.assign(error, { code: ERROR_CODE.NO_NETWORK });
  }

  private async canGoOn(userID: string, error: unknown): Promise<boolean> {
    return isLostLogin(error) && this.getEngine().waitForRenewedLogin(userID);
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
      // Which message it is, whoever wrote the one replied to has said: it may stand in another chat.
      if (rootMessage?.conversationID !== repliedTo.conversationID) return;

      const cloudCustomData = addReply(rootMessage, repliedTo);
      if (!cloudCustomData) return;

      rootMessage.cloudCustomData = cloudCustomData;
      await this.modifyMessage(rootMessage);
    } catch (error) {
      console.warn(`QEPChatService: ${repliedTo.ID} was replied to outside its thread:`, error);
    }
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
