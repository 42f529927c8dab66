/** One element as it travels. */
export interface WireElement {
  readonly MsgType: string;
  readonly MsgContent: object;
}

export interface ElementCheck {
  readonly isValid: boolean;
  readonly error: { readonly message: string } | null;
}

/** One piece of a message's content: a text, a picture, a custom record. */
export interface MessageElement<Content extends object = object> {
  readonly type: string;
  readonly content: Content;
  /** Inside a merged forward an element keeps its content under `payload`. */
  transformToServerFormat(options?: { readonly isMergerMessage?: boolean }): WireElement;
  validateBeforeSend(): ElementCheck;
}

/** What the message factory keeps for each element type name. */
export interface MessageElementClass {
  new (content: never): MessageElement;
  parseServerPushElement(element: WireElement): MessageElement;
}
