import { registerApi } from "../core/api/api-registry.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { CustomContent, TextContent } from "../payloads.ts";
import { ChatMessage, type MessageOptions } from "./chat-message.ts";
import { CustomElement } from "./elements/custom-element.ts";
import type { MessageElementClass } from "./elements/message-element.ts";
import { TextElement } from "./elements/text-element.ts";

type TextMessageOptions = MessageOptions & { payload: string | Partial<TextContent> };
type CustomMessageOptions = MessageOptions & { payload: Partial<CustomContent> };

interface Author {
  readonly userId: string;
  /** The service's number for the user, a part of each message's ID. */
  readonly tinyID: string;
}

/** Makes all messages, and knows the class of each element type. Plug-ins register the classes of theirs. */
export class MessageFactory {
  /** Who has logged in last. */
  private lastAuthor?: Author;
  private readonly elementClasses = new Map<string, MessageElementClass>([
    [TYPES.MSG_TEXT, TextElement],
    [TYPES.MSG_CUSTOM, CustomElement],
  ]);

  init(): void {
    registerApi({ apiName: "createTextMessage", context: this });
    registerApi({ apiName: "createCustomMessage", context: this });
  }

  handleLogin(author: Author): void {
    this.lastAuthor = author;
  }

  registerElementClass(type: string, elementClass: MessageElementClass): void {
    if (typeof elementClass === "function" && elementClass.prototype) {
      this.elementClasses.set(type, elementClass);
    }
  }

  getElementClass(type: string): MessageElementClass | undefined {
    return this.elementClasses.get(type);
  }

  /** Fills the options in place, so a caller hands over a record that is nobody else's. */
  createMessage(options: MessageOptions): ChatMessage {
    const author = this.getAuthor();
    // Nobody else writes while nobody is logged in.
    if (!ChatCore.store.get("login")?.userId) options.from ||= author.userId;
    if (options.from === author.userId) {
      if (options.flow === "in") options.flow = "out";
      else this.fillInSender(options, author);
    }
    options.currentUser = author.userId;
    return new ChatMessage(options);
  }

  createTextMessage(options: TextMessageOptions): ChatMessage | null {
    if (!options) return null;

    const { payload } = options;
    const text = typeof payload === "string" ? payload : payload?.text;
    const message = this.createOwnMessage(options);
    message.setElement(new TextElement({ text }));
    return message;
  }

  createCustomMessage(options: CustomMessageOptions): ChatMessage | null {
    if (!options) return null;

    const message = this.createOwnMessage(options);
    message.setElement(new CustomElement(options.payload));
    return message;
  }

  private createOwnMessage(options: MessageOptions): ChatMessage {
    return this.createMessage({ ...options, from: this.getAuthor().userId });
  }

  /** While a log-in is renewed, its user goes on writing. The number comes with the service's answer. */
  private getAuthor(): Partial<Author> {
    const { userId, tinyID } = ChatCore.store.get("login") ?? {};
    const isRenewed = !tinyID && (!userId || userId === this.lastAuthor?.userId);
    return (isRenewed && this.lastAuthor) || { userId, tinyID };
  }

  private fillInSender(options: MessageOptions, { userId, tinyID }: Partial<Author>): void {
    const profile = ChatCore.appStore.userStore.getUserProfile(userId ?? "");
    options.nick ||= profile?.nick ?? "";
    options.avatar ||= profile?.avatar ?? "";
    options.tinyID ||= tinyID ?? "";
    options.status = "unSend";
    options.flow = "out";
    if (options.conversationType === TYPES.CONV_GROUP) {
      const group = ChatCore.appStore.groupStore.getGroup(options.to ?? "");
      options.nameCard = group?.selfInfo?.nameCard;
    }
  }
}
