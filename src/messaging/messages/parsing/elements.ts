import { ChatCore } from "../../core/client-hub.ts";
import { isSystemElement } from "../../protocol/index.ts";
import type { MessageElement, WireElement } from "../elements/message-element.ts";

const RECEIVED_BODY = Symbol("received body");

/**
 * The content of a message. An element of unknown type is null here, but whoever changes the message must
 * send it back unchanged, or it is gone for everybody: such a list keeps the body that it was made from.
 */
export type ElementList = (MessageElement | null)[] & {
  readonly [RECEIVED_BODY]?: readonly WireElement[];
};

/** Takes the body of a message, or the single element that stands for it in a group tip. */
export function parseServerPushMessageElement(
  body: readonly WireElement[] | null | undefined,
): ElementList | null;
export function parseServerPushMessageElement(
  body: WireElement | readonly WireElement[] | object | null | undefined,
): ElementList | MessageElement | null | undefined;
export function parseServerPushMessageElement(
  body: WireElement | readonly WireElement[] | object | null | undefined,
): ElementList | MessageElement | null | undefined {
  if (!body) return null;
  if (!Array.isArray(body)) return parseElement(body as WireElement);

  // Not by `push`: that sets memory aside for a dozen more elements, in every message.
  const elements: ElementList = body.map(parseSentElement);
  if (elements.includes(null)) Object.defineProperty(elements, RECEIVED_BODY, { value: body });
  return elements;
}

/** The wire form of the whole list, elements of unknown type included. */
export function toWireElements(elements: Readonly<ElementList>): WireElement[] {
  return elements.map((element, index) => {
    const wireElement = element?.transformToServerFormat() ?? elements[RECEIVED_BODY]?.[index];
    if (!wireElement) throw new Error(`Element ${index} of the message has no content to send`);

    return wireElement;
  });
}

/** Lists are what people send, the system's single records come from the service. */
function parseSentElement(element: WireElement): MessageElement | null {
  return (!isSystemElement(element.MsgType) && parseElement(element)) || null;
}

function parseElement(element: WireElement): MessageElement | undefined {
  return ChatCore.message.messageFactory
    .getElementClass(element.MsgType)
    ?.parseServerPushElement(element);
}
