import { readNumber, readText } from "#common";

import type { FaceContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import {
  type ElementCheck,
  type ElementFormat,
  getContentToSend,
  type MessageElement,
  VALID,
  type WireElement,
} from "./message-element.ts";

const INVALID_CONTENT: ElementCheck = { isValid: false, error: { message: "content is invalid" } };

/** A sticker, by its place in a set that the applications know. */
export class FaceElement implements MessageElement<Partial<FaceContent>> {
  static parseServerPushElement({ MsgContent }: WireElement): FaceElement {
    const { Index, Data } = (MsgContent ?? {}) as Record<"Index" | "Data", unknown>;
    return new FaceElement({ index: readNumber(Index), data: readText(Data) });
  }

  readonly content: Partial<FaceContent>;

  constructor({ index, data }: Partial<FaceContent>) {
    this.content = { index, data };
  }

  get type(): string {
    return ElementType.MSG_FACE;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    const { index, data } = getContentToSend(this, format);
    return { MsgType: this.type, MsgContent: { Index: index, Data: data } };
  }

  validateBeforeSend(): ElementCheck {
    const { index, data } = this.content;
    return typeof index === "number" && typeof data === "string" ? VALID : INVALID_CONTENT;
  }
}
