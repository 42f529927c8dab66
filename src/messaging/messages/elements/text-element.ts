import { readText } from "#common";

import type { TextContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import {
  type ElementCheck,
  type ElementFormat,
  EMPTY_CONTENT,
  getContentToSend,
  type MessageElement,
  VALID,
  type WireElement,
} from "./message-element.ts";

export class TextElement implements MessageElement<TextContent> {
  static parseServerPushElement({ MsgContent }: WireElement): TextElement {
    return new TextElement({ text: readText((MsgContent as { Text?: unknown } | null)?.Text) });
  }

  readonly content: TextContent;

  constructor({ text }: Partial<TextContent>) {
    this.content = { text: text ?? "" };
  }

  get type(): string {
    return ElementType.MSG_TEXT;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    return { MsgType: this.type, MsgContent: { Text: getContentToSend(this, format).text } };
  }

  validateBeforeSend(): ElementCheck {
    return this.content.text ? VALID : EMPTY_CONTENT;
  }
}
