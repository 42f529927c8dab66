import type { ChatMessage } from "#messaging";

import { MessageModel } from "../models/message-model.ts";
import { SubStore, type UpdateValue } from "./sub-store.ts";

export interface ChatState {
  /** The messages of the open conversation, as shown. */
  messageList: MessageModel[];
  /** No older messages are left to fetch. */
  isCompleted: boolean;
  /** The list stands around the target of a jump, and newer messages are left to fetch. */
  hasNewer: boolean;
  /** Where the next older page begins. */
  nextReqMessageID: string;
  quoteMessage: { message?: ChatMessage; type?: "quote" | "reply" };
  /** The batch that was received last, of all conversations. */
  newMessageList: readonly ChatMessage[];
  /** Tells the messages, of any chat, that were deleted or taken back last. */
  latestLoss: IsLost | undefined;
  typingStatus: boolean;
  messageSource: JumpTarget | undefined;
  translateTextInfo: ShownTexts | undefined;
  voiceToTextInfo: ShownTexts | undefined;
  /** Names and pictures, by user ID, that messages show in place of their own. */
  userInfo: Record<string, SenderInfo | undefined>;
}

export type IsLost = (message: Pick<ChatMessage, "ID" | "conversationID">) => boolean;

/** The message to scroll to. */
export type JumpTarget = Pick<ChatMessage, "ID" | "conversationID" | "sequence" | "time">;

export interface SenderInfo {
  readonly nick?: string;
  readonly nameCard?: string;
  readonly avatar?: string;
}

/** By conversation ID, whether a message's translation or transcript is open. */
type ShownTexts = Map<string, { readonly messageID: string; visible: boolean }[]>;

interface ShownTextChange {
  readonly conversationID: string;
  readonly messageID: string;
  readonly visible?: boolean;
}

export interface ChatChanges {
  messageList: readonly (ChatMessage | MessageModel)[];
  translateTextInfo: ShownTextChange;
  voiceToTextInfo: ShownTextChange;
}

const KEYS_KEPT_FOR_THE_PAGE: readonly (keyof ChatState)[] = [
  "translateTextInfo",
  "voiceToTextInfo",
];

export class ChatStore extends SubStore<ChatState, ChatChanges> {
  /** The listed messages by ID; a message that came without one is not in here. */
  private modelsByID = new Map<string, MessageModel>();
  /** The listed messages that have changed since the screen took them. */
  private changed = new Set<MessageModel>();

  constructor() {
    super(() => ({
      messageList: [],
      isCompleted: false,
      hasNewer: false,
      nextReqMessageID: "",
      quoteMessage: {},
      newMessageList: [],
      latestLoss: undefined,
      typingStatus: false,
      messageSource: undefined,
      translateTextInfo: undefined,
      voiceToTextInfo: undefined,
      // Without a prototype, since "constructor" is a possible user ID.
      userInfo: Object.create(null) as ChatState["userInfo"],
    }));
  }

  override update<Key extends keyof ChatState>(
    key: Key,
    value: UpdateValue<ChatState, ChatChanges, Key>,
  ): void {
    if (key === "messageList") {
      this.takeList(value as ChatChanges["messageList"]);
    } else if (key === "translateTextInfo" || key === "voiceToTextInfo") {
      this.showText(key, value as ShownTextChange);
    } else {
      super.update(key, value);
    }
  }

  override reset(keys: readonly (keyof ChatState)[]): void {
    super.reset(keys.filter((key) => !KEYS_KEPT_FOR_THE_PAGE.includes(key)));
    if (!keys.includes("messageList")) return;

    this.modelsByID = new Map();
    this.changed = new Set();
  }

  getModel(messageID: string): MessageModel | undefined {
    return this.modelsByID.get(messageID);
  }

  takeChanged(): ReadonlySet<MessageModel> {
    const { changed } = this;
    this.changed = new Set();
    return changed;
  }

  /** Adds messages to the end of the list in force, at a cost that does not grow with the list. */
  append(
    messages: readonly (ChatMessage | MessageModel)[],
    arrange?: (list: MessageModel[]) => void,
  ): void {
    const list = this.getData("messageList");
    for (const message of messages) {
      const model = this.toModel(message);
      this.index(model);
      list.push(model);
    }
    arrange?.(list);
  }

  /** Takes over what has changed in listed messages; others are ignored. */
  refresh(messages: readonly (ChatMessage | MessageModel)[]): void {
    for (const message of messages) {
      if (message instanceof MessageModel) this.changed.add(message);
      else this.updateModel(message);
    }
  }

  private takeList(messages: ChatChanges["messageList"]): void {
    const models = messages.map((message) => this.toModel(message));
    this.modelsByID = new Map();
    for (const model of models) this.index(model);
    super.update("messageList", models);
  }

  private toModel(message: ChatMessage | MessageModel): MessageModel {
    if (message instanceof MessageModel) return message;

    return this.updateModel(message) ?? new MessageModel(message);
  }

  private updateModel(message: ChatMessage): MessageModel | undefined {
    const listed = this.getModel(message.ID);
    if (!listed) return undefined;

    listed.updateProperties(message);
    this.changed.add(listed);
    return listed;
  }

  /** Should an ID occur twice, the first message answers to it. */
  private index(model: MessageModel): void {
    if (!this.modelsByID.has(model.ID)) this.modelsByID.set(model.ID, model);
  }

  private showText(key: "translateTextInfo" | "voiceToTextInfo", change: ShownTextChange): void {
    const { conversationID, messageID, visible = false } = change;
    const shownTexts: ShownTexts = this.getData(key) ?? new Map();
    const entries = shownTexts.get(conversationID) ?? [];
    const entry = entries.find((known) => known.messageID === messageID);
    if (entry) entry.visible = visible;
    else entries.push({ messageID, visible });

    shownTexts.set(conversationID, entries);
    // The kept form, not a change: past this class's own rule.
    super.update(key, shownTexts as never);
  }
}
