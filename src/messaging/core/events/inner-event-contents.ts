/*
 * Ties the name of each inner event, and each kind of item within a message push, to the type of
 * its content, so that a listener's argument follows from the name it registers for. There are
 * only types here, and nothing is checked at run time. `InnerEventContents` describes whole
 * events, among them the pushes as frames, while `PushContents` describes single items taken out
 * of a message push. The listener types at the end look their argument up in these two tables, so
 * a name without an entry is refused by the type checker.
 */
import type { ConversationItem } from "../../conversations/chat-conversation.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type {
  BusinessPush,
  ConfigurationAnswer,
  ConversationDeletedPush,
  ConversationPinnedPush,
  MessagesDeletedPush,
  DoNotDisturbPush,
  ForcedOfflineBody,
  FriendPush,
  GroupNoticePush,
  GroupReadReceiptPush,
  GroupTipPush,
  MentionPush,
  MessageExtensionPush,
  ModifiedC2cMessagePush,
  ModifiedGroupMessagePush,
  NewC2cMessagePush,
  NewGroupMessagePush,
  OverloadBody,
  OwnGroupReadPush,
  OwnReadAllPush,
  OwnReadPush,
  PeerReadPush,
  PinnedGroupMessagePush,
  ProfilePush,
  PushBody,
  PushCommand,
  ReactionPush,
  ReactionSummaryPush,
  ReadReceiptPush,
  RemindTypePush,
  RevokedC2cMessagePush,
  RevokedGroupMessagePush,
  StatusPush,
  StreamBody,
} from "../../protocol/index.ts";
import type { ConversationUpdateEntry, FailedRequest, UserProfile } from "../../records.ts";
import type { NetworkState } from "../mini-app/mini-app.ts";
import type { ProtocolData } from "../packets/packet.ts";
import type { RevokedMessage } from "../stores/conversation-store.ts";
import type { DeviceEvent, InnerEvent, InnerEventSubType } from "./event-names.ts";

/** What each inner event carries. A push is told as the whole frame, under its command. */
export interface InnerEventContents {
  /**
   * With `undefined` as content the listener learns only that it happened and must take whatever
   * else it needs from its own state.
   */
  [InnerEvent.LOGOUT]: undefined;
  [InnerEvent.DESTROY]: undefined;
  [InnerEvent.RECONNECTED]: undefined;
  [InnerEvent.SOCKET_DISCONNECTED]: undefined;
  [InnerEvent.ERROR]: RefusedRequest;

  /** The settings by name, as the service has written them. */
  [InnerEvent.CLOUD_CONFIG_UPDATE]: Readonly<Record<string, unknown>>;
  /**
   * `data` is typed no closer than `object`, so a listener has to narrow it before it reads a
   * field.
   */
  [InnerEvent.QUALITY_STAT]: { readonly label: string; readonly data: object };
  [DeviceEvent.NETWORK_STATUS_CHANGE]: NetworkState;
  [DeviceEvent.ACTIVITY_STATUS_CHANGE]: { readonly isActive: boolean };

  /**
   * Wrapped in a record with `name` and `data`, the shape that the application's own listeners
   * get, unlike the bare contents of the other entries here.
   */
  [InnerEvent.PROFILE_UPDATE]: { readonly name: string; readonly data: readonly UserProfile[] };

  [InnerEvent.NEW_MESSAGE]: SentMessageNews;
  [InnerEvent.MESSAGE_MODIFIED]: MessageChange;
  [InnerEvent.MESSAGE_DELETED]: MessageChange;
  /**
   * The list holds `RevokedMessage` records in place of the default `ChatMessage`, so code shared
   * with the modified and deleted events can't treat the items alike.
   */
  [InnerEvent.MESSAGE_REVOKED]: MessageChange<RevokedMessage>;
  /**
   * The topic events carry the same types as the four above, so a listener registered for both
   * can't tell them apart by type.
   */
  [InnerEvent.TOPIC_NEW_MESSAGE]: SentMessageNews;
  [InnerEvent.TOPIC_MESSAGE_MODIFIED]: MessageChange;
  [InnerEvent.TOPIC_MESSAGE_DELETED]: MessageChange;
  [InnerEvent.TOPIC_MESSAGE_REVOKED]: MessageChange<RevokedMessage>;
  /**
   * A bare list without a `conversationID` beside it, unlike the changes above.
   */
  [InnerEvent.HISTORY_MESSAGE_FETCHED]: readonly ChatMessage[];

  /**
   * The content itself may be missing, so read it as `content?.needSort`.
   */
  [InnerEvent.CONVERSATION_UPDATED]: { readonly needSort?: boolean } | undefined;
  /** One page of the service's list. */
  [InnerEvent.SYNC_CONVERSATION_LIST]: {
    /**
     * The same field name occurs in `SentMessageNews`, but the entries there are of another type
     * and bring their message along.
     */
    readonly conversationUpdateFieldList: readonly ConversationItem[];
  };

  /**
   * The listener gets head and body together and finds the news under `body`. `MORE_EVENTS` has
   * the same type, so one listener can take both.
   */
  [InnerEvent.MESSAGE_PUSH]: ProtocolData<PushBody>;
  [PushCommand.MORE_EVENTS]: ProtocolData<PushBody>;
  [InnerEvent.FORCE_OFFLINE]: ProtocolData<ForcedOfflineBody>;
  [InnerEvent.OVERLOAD_PUSH]: ProtocolData<OverloadBody>;
  [PushCommand.CONFIGURATION]: ProtocolData<ConfigurationAnswer>;
  [PushCommand.STREAM]: ProtocolData<StreamBody>;
}

/** The item of a message push that each kind of news comes in. */
export interface PushContents {
  /**
   * The values from here on are items, not frames: a listener for them sees no `head`.
   */
  [InnerEventSubType.C2C_REALTIME_MESSAGE]: NewC2cMessagePush;
  [InnerEventSubType.C2C_MESSAGE_MODIFIED]: ModifiedC2cMessagePush;
  [InnerEventSubType.C2C_REVOKED_MESSAGE]: RevokedC2cMessagePush;
  [InnerEventSubType.C2C_MESSAGE_READ_RECEIPT]: ReadReceiptPush;
  [InnerEventSubType.C2C_MESSAGE_PEER_READ]: PeerReadPush;
  [InnerEventSubType.C2C_MESSAGE_READ_SYNC]: OwnReadPush;
  [InnerEventSubType.C2C_REMIND_TYPE_SYNC]: RemindTypePush;

  [InnerEventSubType.GROUP_REALTIME_MESSAGE]: NewGroupMessagePush;
  [InnerEventSubType.GROUP_MESSAGE_MODIFIED]: ModifiedGroupMessagePush;
  [InnerEventSubType.GROUP_MESSAGE_REVOKED]: RevokedGroupMessagePush;
  [InnerEventSubType.GROUP_MESSAGE_READ_RECEIPT]: GroupReadReceiptPush;
  [InnerEventSubType.GROUP_MESSAGE_READ_SYNC]: OwnGroupReadPush;
  [InnerEventSubType.GROUP_MESSAGE_PINNED]: PinnedGroupMessagePush;
  [InnerEventSubType.GROUP_AT_TIPS]: MentionPush;
  [InnerEventSubType.GROUP_TIPS_NOTIFICATION]: GroupTipPush;
  [InnerEventSubType.GROUP_SYSTEM_NOTIFICATION]: GroupNoticePush;

  [InnerEventSubType.MESSAGE_REACTION_UPDATED]: ReactionSummaryPush;
  [InnerEventSubType.MESSAGE_REACTION_UPDATED_SYNC]: ReactionPush;
  [InnerEventSubType.MESSAGE_EXTENSIONS_UPDATED]: MessageExtensionPush;
  [InnerEventSubType.ALL_MESSAGE_READ]: OwnReadAllPush;
  [InnerEventSubType.ALL_RECEIVE_MESSAGE_OPTION]: DoNotDisturbPush;
  /**
   * Three kinds of item share this one key, so a listener must tell them apart by their fields
   * before it uses one.
   */
  [InnerEventSubType.CONV_MODIFIED]:
    | ConversationDeletedPush
    | ConversationPinnedPush
    | MessagesDeletedPush;

  [InnerEventSubType.PROFILE_MODIFIED]: ProfilePush;
  [InnerEventSubType.USER_STATUS_UPDATE]: StatusPush;
  [InnerEventSubType.FRIEND_LIST_MODIFIED]: FriendPush;
  [InnerEventSubType.BUSINESS_COMMAND]: BusinessPush;

  // The service sends none of these yet.
  [InnerEventSubType.FOLLOW_LIST_UPDATED]: unknown;
  /**
   * `unknown` adds nothing to an intersection, so `PushedItem` of such a kind comes down to the
   * `Flag` alone.
   */
  [InnerEventSubType.CONVERSATION_MARK_UPDATED]: unknown;
  [InnerEventSubType.CONVERSATION_GROUP_ADD]: unknown;
  [InnerEventSubType.CONVERSATION_GROUP_DELETED]: unknown;
  [InnerEventSubType.CONVERSATION_GROUP_UPDATED]: unknown;
  [InnerEventSubType.TOPIC_AT_TIPS]: unknown;
  [InnerEventSubType.TOPIC_TIPS_NOTIFICATION]: unknown;
  [InnerEventSubType.TOPIC_SYSTEM_NOTIFICATION]: unknown;
  [InnerEventSubType.TOPIC_MESSAGE_READ_SYNC]: unknown;
  [InnerEventSubType.TOPIC_LATEST_MESSAGE]: unknown;
}

/**
 * Follows from the table: a new event needs an entry there before it can be named through this
 * type.
 */
export type InnerEventName = keyof InnerEventContents;
/**
 * For `InnerEvent.DESTROY`, for example, `content` is `undefined`. The result is `unknown`, so an
 * async function fits too, but the type gives no promise that anybody waits for it.
 */
export type InnerEventListener<Name extends InnerEventName> = (
  content: InnerEventContents[Name],
) => unknown;

/** Each item also has the mark of the whole push that says whether offline messages wait. */
export type PushedItem<Kind extends keyof PushContents> = PushContents[Kind] &
  Pick<PushBody, "Flag">;
/**
 * `Kind` is limited to the keys of `PushContents`, so the name of a whole event, such as
 * `InnerEvent.LOGOUT`, doesn't fit here.
 */
export type PushListener<Kind extends keyof PushContents> = (item: PushedItem<Kind>) => unknown;

/**
 * Of the failed request only the code and the text are taken over; a listener can't count on its
 * other fields.
 */
interface RefusedRequest extends Pick<FailedRequest, "errorCode" | "errorInfo"> {
  /** Never to be logged: it holds the user's signature or session key. */
  readonly requestHead: ProtocolData["head"];
}

/** What a message that this client has sent changes in the conversation list. */
interface SentMessageNews {
  readonly result: {
    readonly conversationUpdateFieldList: readonly (ConversationUpdateEntry & {
      /**
       * Added to the update entry, so that a listener has the full message at hand and needn't
       * look it up in the store.
       */
      readonly message: ChatMessage;
    })[];
  };
}

/** Messages of one conversation that have changed in the store. */
interface MessageChange<Message = ChatMessage> {
  /**
   * One ID stands for the whole list, so changes in two conversations take two events.
   */
  readonly conversationID: string;
  readonly messageList: readonly Message[];
  /** False when the number of unread messages stays as it is. */
  readonly updateUnreadCount?: boolean;
}
