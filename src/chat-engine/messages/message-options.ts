import type {
  ChatConversation,
  ChatMessage,
  CreateMessageOptions,
  MessageReaction,
  SendMessageOptions,
  TYPES,
  UserProfile,
} from "#messaging";

import type { MessageModel } from "../models/message-model.ts";

/** How a new message is made. Without a target it goes to the open conversation. */
export type NewMessageOptions<Payload> = Partial<CreateMessageOptions<Payload>> & {
  readonly payload: Payload;
};

export type SendOptions = SendMessageOptions;

export type ForwardTarget = Pick<ChatConversation, "conversationID" | "type">;

export interface ForwardOptions extends SendOptions {
  readonly needMerge?: boolean;
  /** They go into every new message. */
  readonly params?: Partial<CreateMessageOptions<never>>;
  readonly mergeInfo?: {
    readonly title?: string;
    readonly abstractList?: readonly string[];
    readonly compatibleText?: string;
  };
  /** One target's own send options. */
  readonly [conversationID: ConversationID]: SendOptions | undefined;
}

export type ConversationID = `${typeof TYPES.CONV_C2C | typeof TYPES.CONV_GROUP}${string}`;

export interface MessageExtension {
  readonly key: string;
  readonly value: string;
}

/**
 * Why messages come into the list: "edit" replaces listed ones, "answered" those that the service has taken,
 * "unshift" is an older page, "push" comes from another part of the app.
 */
export type MessageListChange =
  | "answered"
  | "edit"
  | "resend"
  | "send"
  | "push"
  | "received"
  | "unshift";

export interface ReactionChange {
  readonly messageID: string;
  readonly reactionList: readonly MessageReaction[];
}

export type SentMessage = { readonly message: ChatMessage };

/** Asks for the members of a group who have read a message (`filter` 0) or have not (1), page by page. */
export interface ReadMemberOptions {
  readonly message: MessageModel;
  readonly filter?: 0 | 1;
  readonly cursor?: string;
  readonly count?: number;
}

export interface ReadMembers {
  readonly cursor: string;
  readonly isCompleted: boolean;
  readonly messageID: string;
  readonly unreadUserInfoList: readonly Pick<UserProfile, "userID" | "nick" | "avatar">[];
  readonly readUserInfoList: readonly Pick<UserProfile, "userID" | "nick" | "avatar">[];
}
