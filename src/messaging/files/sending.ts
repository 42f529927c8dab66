import type { PluginCore } from "../core/plugin-services.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { SendMessageOptions } from "../messages/message-requests.ts";
import type { SendResult } from "../messages/message-sender.ts";
import type { ChatResponse } from "../records.ts";
import type { FilesToSend } from "./files-to-send.ts";
import type { MessageUploader } from "./upload/message-uploader.ts";
import type { UploadedElement } from "./uploaded-element.ts";

/** Uploads the file of a message before the message itself is sent. */
export class FileSending {
  /** Comes with the first upload, and stays: it learns the storage's clock. */
  private uploader: Promise<MessageUploader> | undefined;

  constructor(
    private readonly core: PluginCore,
    private readonly files: FilesToSend,
  ) {}

  async sendMessage(
    message: ChatMessage,
    options?: SendMessageOptions,
  ): Promise<ChatResponse<SendResult>> {
    const element = message.getElements()?.[0] as UploadedElement | undefined;
    // What is forwarded has its address already.
    if (!element?.isCustomUpload && !message._relayFlag) await this.upload(message);
    const answer = await this.core.message.messageSender.sendMessage(message, options);
    this.files.handleSent(message);
    return answer;
  }

  private async upload(message: ChatMessage): Promise<void> {
    const { common, message: messages, ssoLog } = this.core;
    const sender = common.getCurrentUserID();
    try {
      const uploader = await this.loadUploader();
      await uploader.upload(message, this.files.find(message));
      const { error } = message.validateBeforeSend();
      if (error) throw new ChatError({ functionName: "sendMessage", message: error.message });
      ssoLog.info("uploadFile", `type:${message.type}`);
    } catch (error) {
      message.status = "fail";
      if (common.getCurrentUserID() === sender) {
        messages.messageDataHandler.storeConversationMessage(message);
      }
      throw withMessage(error, message);
    }
    // What one user has sent must not leave in the name of the next.
    if (common.getCurrentUserID() !== sender) {
      message.status = "fail";
      const code = ERROR_CODE.USER_NOT_LOGGED_IN;
      throw new ChatError({ functionName: "sendMessage", code, data: { message } });
    }
  }

  /** Each file that waits for the code has an error of its own, which says which message has failed. */
  private async loadUploader(): Promise<MessageUploader> {
    const loading = (this.uploader ??= this.createUploader());
    try {
      return await loading;
    } catch (error) {
      if (this.uploader === loading) this.uploader = undefined;
      throw new ChatError({
        functionName: "sendMessage",
        code: ERROR_CODE.NETWORK_ERROR,
        message: "The code for uploads could not be loaded. Try again.",
        moreMessage: String(error),
      });
    }
  }

  private async createUploader(): Promise<MessageUploader> {
    const { MessageUploader: Uploader } = await import("./upload/message-uploader.ts");
    return new Uploader(this.core);
  }
}

/** The caller finds the failed message with every error, whichever step it comes from. */
function withMessage(error: unknown, message: ChatMessage): unknown {
  return Object.assign(error instanceof Object ? error : new Error(String(error)), {
    data: { message },
  });
}
