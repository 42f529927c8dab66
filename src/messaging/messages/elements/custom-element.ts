import { readText } from "#common";

import type { CustomContent } from "../../payloads.ts";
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

/** A record that only the applications understand. */
export class CustomElement implements MessageElement<CustomContent> {
  static parseServerPushElement({ MsgContent }: WireElement): CustomElement {
    const { Data, Desc, Ext } = (MsgContent ?? {}) as Record<"Data" | "Desc" | "Ext", unknown>;
    return new CustomElement({
      data: readText(Data),
      description: readText(Desc),
      extension: readText(Ext),
    });
  }

  readonly content: CustomContent;

  constructor({ data, description, extension }: Partial<CustomContent>) {
    this.content = {
      data: data ?? "",
      description: description ?? "",
      extension: extension ?? "",
    };
  }

  get type(): string {
    return ElementType.MSG_CUSTOM;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    const { data, description, extension } = getContentToSend(this, format);
    return { MsgType: this.type, MsgContent: { Data: data, Ext: extension, Desc: description } };
  }

  validateBeforeSend(): ElementCheck {
    const { data, description, extension } = this.content;
    return data || description || extension ? VALID : EMPTY_CONTENT;
  }
}
