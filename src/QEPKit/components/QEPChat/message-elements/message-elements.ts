import {
  QEPChatEngine,
  type MessageContent,
  type MessageModel,
  type MessageType,
} from "#chat-engine";
import type { Component } from "vue";

import PlainMessage from "./plain/PlainMessage.vue";
import MessageText from "./text/MessageText.vue";

type ShownRecord = Partial<MessageModel>;

/** How one kind of message is drawn in its bubble. */
interface MessageElement {
  /** Gets the message and what the engine has read from it. */
  readonly component: Component;
  /** Fills its bubble to the edge. */
  readonly isTight?: boolean;
  /** Turns a spinner while it is sent. The others show how much of them has been uploaded. */
  readonly hasSpinner?: boolean;
  /** Is covered when the service finds it risky. */
  readonly isPicture?: boolean;
}

const { TYPES } = QEPChatEngine.getInstance();
const plain: MessageElement = { component: PlainMessage };

/**
 * A new kind of message is a record here, a component beside the others, and a record in the engine's
 * `message-kinds.ts`. What few chats need at once comes by `loadWhenShown`, so that the first chat opens sooner.
 * Kinds without a component of their own show their names.
 */
const messageElements: { readonly [Type in MessageType]: MessageElement } = {
  [TYPES.MSG_TEXT]: { component: MessageText, hasSpinner: true },
  [TYPES.MSG_CUSTOM]: { component: PlainMessage, hasSpinner: true },
  [TYPES.MSG_FACE]: { component: PlainMessage, hasSpinner: true },
  [TYPES.MSG_LOCATION]: { component: PlainMessage, hasSpinner: true },
  [TYPES.MSG_IMAGE]: { component: PlainMessage, isTight: true, isPicture: true },
  [TYPES.MSG_VIDEO]: { component: PlainMessage, isTight: true, isPicture: true },
  [TYPES.MSG_AUDIO]: plain,
  [TYPES.MSG_FILE]: plain,
  [TYPES.MSG_MERGER]: { component: PlainMessage, isTight: true, hasSpinner: true },
  [TYPES.MSG_STREAM]: plain,
  [TYPES.MSG_GRP_TIP]: plain,
  [TYPES.MSG_GRP_SYS_NOTICE]: plain,
};
const elementsByType = new Map<string, MessageElement>(Object.entries(messageElements));

export function findMessageElement({ type = "" }: ShownRecord): MessageElement {
  return elementsByType.get(type) ?? plain;
}

/** Tells of the group itself: a line of its own, without a sender. */
export function isTip({ type }: ShownRecord, content: MessageContent | undefined): boolean {
  return type === TYPES.MSG_GRP_TIP || content?.businessID === "group_create";
}

export function isText({ type }: ShownRecord): boolean {
  return type === TYPES.MSG_TEXT;
}
