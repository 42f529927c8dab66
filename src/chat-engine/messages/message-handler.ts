import type { ChatMessage, LastMessage } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";

/** What a screen needs to draw one message. Which fields there are depends on the message's type. */
export interface MessageContent {
  /** The sender's name: friend remark, name card in the group, nick or user ID. */
  readonly showName?: string;
  readonly text?: string | readonly TextPart[];
  readonly [field: string]: unknown;
}

/** A piece of a text message: words, or an emoji with its picture. */
export type TextPart =
  | { readonly name: "text"; readonly text: string }
  | {
      readonly name: "img";
      readonly src: string;
      readonly emojiKey: string;
      readonly type?: "custom";
    };

/** Turns messages into what the screens show. */
export class MessageHandler extends EngineServiceBase {
  handleTextMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleTextMessage");
  }
  handleFaceMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleFaceMessage");
  }
  handleLocationMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleLocationMessage");
  }
  handleImageMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleImageMessage");
  }
  handleAudioMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleAudioMessage");
  }
  handleVideoMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleVideoMessage");
  }
  handleFileMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleFileMessage");
  }
  handleCustomMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleCustomMessage");
  }
  handleMergeMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleMergeMessage");
  }
  handleGroupTipsMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleGroupTipsMessage");
  }
  handleGroupSystemMessage(_message: ChatMessage): MessageContent {
    throw notBuiltYet("MessageHandler.handleGroupSystemMessage");
  }
  handleCallKitSignaling(_message: ChatMessage | LastMessage): string {
    throw notBuiltYet("MessageHandler.handleCallKitSignaling");
  }
}
