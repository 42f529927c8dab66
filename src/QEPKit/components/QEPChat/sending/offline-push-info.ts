/*
 * Builds the notification texts and data that accompany an outgoing message. The create method
 * takes the conversation, the kind of message and its payload, reads the current user from the
 * store, and combines a title, a description and a JSON extension with the shared chat settings.
 * Those settings live in a single instance, so they apply to whatever is created after they
 * change.
 */
import { messageKindOf, QEPChatEngine, QEPStore, type ConversationModel } from "#chat-engine";

import { translate } from "../../../shared/translate.ts";
import { emojiKeysToNames } from "../emoji/emoji-text.ts";

/** What a phone shows when a message arrives while the app is closed. */
export interface OfflinePushInfo {
  readonly title: string;
  readonly description: string;
  /** A JSON text that tells the app which chat to open. */
  readonly extension: string;
  readonly androidInfo: Readonly<Record<string, never>>;
  readonly apnsInfo: Readonly<Record<string, never>>;
}

interface PushedMessage {
  readonly conversation: ConversationModel;
  readonly messageType?: string;
  readonly payload?: { readonly text?: string; readonly description?: string };
}

type Sender = { readonly userID?: string; readonly nick?: string } | undefined;

const { TYPES } = QEPChatEngine.getInstance();

const ONE_TO_ONE_CHAT = 1;
const GROUP_CHAT = 2;
const FORMAT_VERSION = 1;
const OPEN_CHAT = 1;

/** Writes the notifications that go out with messages and calls. */
export class OfflinePushInfoManager {
  private static instance: OfflinePushInfoManager | undefined;

  readonly name = "OfflinePushInfoManager";
  readonly offlinePushInfo = {
    chat: { androidInfo: {}, apnsInfo: {} },
    call: {},
  };

  static getInstance(): OfflinePushInfoManager {
    return (this.instance ??= new OfflinePushInfoManager());
  }

  /**
   * Hands out the shared object itself, not a copy: what a caller changes in it shows up in later
   * notifications. An unknown scene is logged and gives null.
   */
  getOfflinePushInfo(scene: string): object | null {
    if (scene === "chat" || scene === "call") return this.offlinePushInfo[scene];

    console.error(`${this.name} getOfflinePushInfo scene: ${scene} is invalid`);
    return null;
  }

  create({ conversation, messageType = "", payload = {} }: PushedMessage): OfflinePushInfo {
    const user: Sender = QEPStore.getInstance().getData("user", "userProfile");
    const isGroup = conversation.type === TYPES.CONV_GROUP;
    // The sender is the chat as the receiver knows it: the group's ID in a group, otherwise the ID
    // of the user who writes.
    const entity = {
      sender: isGroup ? conversation.groupProfile?.groupID : user?.userID,
      nickName: user?.nick,
      chatType: isGroup ? GROUP_CHAT : ONE_TO_ONE_CHAT,
      version: FORMAT_VERSION,
      action: OPEN_CHAT,
    };
    return {
      title: this.genTitle(conversation, user),
      description: this.genDesc(messageType, payload),
      extension: JSON.stringify({ entity }),
      ...this.offlinePushInfo.chat,
    };
  }

  /** The receiver sees the sender's name, or the group's. */
  genTitle(conversation: ConversationModel, user: Sender): string {
    if (conversation.type === TYPES.CONV_GROUP) return conversation.getShowName();
    // An empty nickname has to fall through to the user ID, which "??" would not do.
    return user?.nick || user?.userID || "";
  }

  /**
   * Text messages show their words with emoji keys replaced by names, custom ones their
   * description. If that is empty, or for other kinds, the translated name of the kind stands in,
   * so a custom message without a description reads "[自定义消息]".
   */
  genDesc(messageType: string, payload: PushedMessage["payload"] = {}): string {
    const words = messageType === TYPES.MSG_TEXT ? emojiKeysToNames(payload.text) : "";
    const description = messageType === TYPES.MSG_CUSTOM ? payload.description : "";
    return words || description || translate(messageKindOf(messageType).name);
  }
}
