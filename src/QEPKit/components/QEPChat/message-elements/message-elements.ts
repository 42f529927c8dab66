import {
  QEPChatEngine,
  readRobotAnswer,
  type MessageContent,
  type MessageModel,
  type MessageType,
} from "#chat-engine";
import { h, type Component, type VNode } from "vue";

import { loadWhenShown } from "../../../shared/load-when-shown.ts";
import { pictureBox } from "./picture/picture-box.ts";
import PlainMessage from "./plain/PlainMessage.vue";
import { recordKindOf } from "./records/record-kinds.ts";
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
 * `message-kinds.ts`. Most components come late, from `late-elements.ts`. Kinds without one of their own
 * show their names.
 */
const messageElements: { readonly [Type in MessageType]: MessageElement } = {
  [TYPES.MSG_TEXT]: { component: MessageText, hasSpinner: true },
  [TYPES.MSG_CUSTOM]: { component: late("MessageCustom"), hasSpinner: true },
  [TYPES.MSG_FACE]: { component: late("MessageFace"), hasSpinner: true },
  [TYPES.MSG_LOCATION]: { component: late("MessageLocation"), hasSpinner: true },
  [TYPES.MSG_IMAGE]: {
    component: late("MessageImage", PicturePlace),
    isTight: true,
    isPicture: true,
  },
  [TYPES.MSG_VIDEO]: {
    component: late("MessageVideo", PicturePlace),
    isTight: true,
    isPicture: true,
  },
  [TYPES.MSG_AUDIO]: { component: late("MessageAudio") },
  [TYPES.MSG_FILE]: { component: late("MessageFile", FilePlace) },
  [TYPES.MSG_MERGER]: { component: late("MessageRecord"), isTight: true, hasSpinner: true },
  [TYPES.MSG_STREAM]: plain,
  [TYPES.MSG_GRP_TIP]: plain,
  [TYPES.MSG_GRP_SYS_NOTICE]: plain,
};
const elementsByType = new Map<string, MessageElement>(Object.entries(messageElements));

/** Stands below the bubble of an answer. */
export const MessageQuote = late("MessageQuote");

/** What calls and rooms leave in the chat comes as custom messages. */
const recordElements = {
  call: { component: late("MessageCallC2c"), hasSpinner: true },
  room: { component: late("MessageRoomDefault"), hasSpinner: true },
  invitation: plain,
} as const;

/** Brings what reads Markdown with it. */
const robotElement: MessageElement = {
  component: loadWhenShown(() => import("../robots/MessageStream.vue")),
  hasSpinner: true,
};

export function findMessageElement(message: ShownRecord): MessageElement {
  if (readRobotAnswer(message)) return robotElement;
  const recordKind = recordKindOf(message);
  if (recordKind) return recordElements[recordKind];
  return elementsByType.get(message.type ?? "") ?? plain;
}

/** Tells of the group itself: a line of its own, without a sender. */
export function isTip(message: ShownRecord, content: MessageContent | undefined): boolean {
  if (message.type === TYPES.MSG_GRP_TIP || content?.businessID === "group_create") return true;
  return message.conversationType === TYPES.CONV_GROUP && recordKindOf(message) === "call";
}

/** Is meant for the programs of those who are invited, or for a robot. */
export function isHidden(message: ShownRecord): boolean {
  return recordKindOf(message) === "invitation" || Boolean(readRobotAnswer(message)?.isBreak);
}

export function isText({ type }: ShownRecord): boolean {
  return type === TYPES.MSG_TEXT;
}

function late(name: keyof typeof import("./late-elements.ts"), place?: Component): Component {
  return loadWhenShown(
    async () => ({ default: (await import("./late-elements.ts"))[name] }),
    place,
  );
}

/** Keeps the room of a picture or film free until it can be drawn, so that nothing moves then. */
function PicturePlace({ content = {} }: { readonly content?: MessageContent }): VNode {
  const { width, height, snapshotWidth = width, snapshotHeight = height } = content;
  return h("div", { style: pictureBox(snapshotWidth, snapshotHeight) });
}
PicturePlace.props = ["content"];

/** The same for a file, whose name has one line. */
function FilePlace(): VNode {
  return h("div", { style: { width: "160px", height: "46px" } });
}
FilePlace.inheritAttrs = false;
