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

/** Makes all messages, and knows the class of each element type. Plug-ins register the classes of theirs. */
export class MessageFactory {
  private readonly elementClasses = new Map<string, MessageElementClass>([
    [TYPES.MSG_TEXT, TextElement],
    [TYPES.MSG_CUSTOM, CustomElement],
  ]);

  init(): void {
    registerApi({ apiName: "createTextMessage", context: this });
    registerApi({ apiName: "createCustomMessage", context: this });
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
    const currentUser = ChatCore.store.get("login")?.userId;
    if (options.from === currentUser) {
      if (options.flow === "in") options.flow = "out";
      else this.fillInSender(options);
    }
    options.currentUser = currentUser;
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
    return this.createMessage({ ...options, from: ChatCore.store.get("login")?.userId });
  }

  private fillInSender(options: MessageOptions): void {
    const login = ChatCore.store.get("login");
    const profile = ChatCore.appStore.userStore.getUserProfile(login?.userId ?? "");
    options.nick ||= profile?.nick ?? "";
    options.avatar ||= profile?.avatar ?? "";
    options.tinyID ||= login?.tinyID ?? "";
    options.status = "unSend";
    options.flow = "out";
    if (options.conversationType === TYPES.CONV_GROUP) {
      const group = ChatCore.appStore.groupStore.getGroup(options.to ?? "");
      options.nameCard = group?.selfInfo?.nameCard;
    }
  }
}
