import type { MessageElement as WireElement } from "../../protocol/index.ts";

export type { WireElement };

export interface ElementCheck {
  readonly isValid: boolean;
  readonly error: { readonly message: string; readonly code?: number } | null;
}

export interface ElementFormat {
  /** Inside a merged forward an element keeps its content under `payload`. */
  readonly isMergerMessage?: boolean;
}

/** One piece of a message's content: a text, a picture, a custom record. */
export interface MessageElement<Content extends object = object> {
  readonly type: string;
  readonly content: Content;
  transformToServerFormat(format?: ElementFormat): WireElement;
  validateBeforeSend(): ElementCheck;
}

/** What the message factory keeps for each element type name. */
export interface MessageElementClass {
  new (content: never): MessageElement;
  parseServerPushElement(element: WireElement): MessageElement;
}

export const VALID: ElementCheck = { isValid: true, error: null };
export const EMPTY_CONTENT: ElementCheck = {
  isValid: false,
  error: { message: "content can not be empty" },
};

/** The content that goes on the wire, wherever the element keeps it. */
export function getContentToSend<Content extends object>(
  element: MessageElement<Content>,
  format?: ElementFormat,
): Content {
  return format?.isMergerMessage
    ? (element as unknown as { readonly payload: Content }).payload
    : element.content;
}
