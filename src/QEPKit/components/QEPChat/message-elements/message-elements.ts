import { QEPChatEngine, type MessageContent, type MessageModel } from "#chat-engine";
import type { Component } from "vue";

import PlainMessage from "./plain/PlainMessage.vue";
import MessageText from "./text/MessageText.vue";

type ShownRecord = Partial<MessageModel>;

const { TYPES } = QEPChatEngine.getInstance();

/** What draws a kind of message inside its bubble. The other kinds show their names. */
const elementsByType = new Map<string, Component>([[TYPES.MSG_TEXT, MessageText]]);

export function findMessageElement({ type = "" }: ShownRecord): Component {
  return elementsByType.get(type) ?? PlainMessage;
}

/** Tells of the group itself: a line of its own, without a sender. */
export function isTip({ type }: ShownRecord, content: MessageContent | undefined): boolean {
  return type === TYPES.MSG_GRP_TIP || content?.businessID === "group_create";
}

export function isText({ type }: ShownRecord): boolean {
  return type === TYPES.MSG_TEXT;
}
