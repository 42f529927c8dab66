import type { ChatConversation } from "../../conversations/chat-conversation.ts";
import type { QuietTime } from "../../conversations/do-not-disturb.ts";
import type { FriendApplicationList } from "../../friends/applications.ts";
import type { FriendGroup } from "../../friends/friend-groups.ts";
import type { FriendProfile } from "../../friends/friend-profile.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { GroupProfile, MessageReaction, UserProfile } from "../../records.ts";
import type { UserStatus } from "../../users/user-status.ts";
import type { RevokedMessage } from "../stores/conversation-store.ts";
import type { EVENT, SignalingEvent } from "./event-names.ts";

/** What the application is told with each event, as the `data` of the record that its listener gets. */
export interface EventData {
  [EVENT.KICKED_OUT]: { readonly type: string };
  [EVENT.NET_STATE_CHANGE]: { readonly state: string };
  [EVENT.SERVER_CONFIG_UPDATED]: { readonly config: Readonly<Record<string, unknown>> };
  [EVENT.ROOM_CUSTOM_DATA_RECEIVED]: unknown;

  [EVENT.MESSAGE_RECEIVED]: readonly ChatMessage[];
  [EVENT.MESSAGE_MODIFIED]: readonly ChatMessage[];
  [EVENT.MESSAGE_REVOKED]: readonly RevokedMessage[];
  [EVENT.MESSAGE_READ_BY_PEER]: readonly ChatMessage[];
  [EVENT.MESSAGE_READ_RECEIPT_RECEIVED]: readonly MessageReceipt[];
  [EVENT.MESSAGE_EXTENSIONS_UPDATED]: {
    readonly messageID: string;
    readonly extensions: readonly { readonly key: string; readonly value: string }[];
  };
  [EVENT.MESSAGE_EXTENSIONS_DELETED]: {
    readonly messageID: string;
    readonly keyList: readonly string[];
  };
  [EVENT.MESSAGE_REACTIONS_UPDATED]: {
    readonly messageID: string;
    readonly reactionList: readonly MessageReaction[];
  };
  [EVENT.PINNED_GROUP_MESSAGE_UPDATED]: {
    readonly groupID: string;
    /** One that was taken down is only named. */
    readonly message: ChatMessage | UnpinnedMessage;
    readonly isPinned: boolean;
    readonly operatorInfo: Pick<UserProfile, "userID" | "nick" | "avatar">;
  };

  /** The conversations that another device of the user has deleted or cleared. */
  [EVENT.HISTORY_CLEARED]: readonly string[];
  /** The IDs of the messages that another device of the user has deleted. */
  [EVENT.MESSAGES_DELETED]: readonly string[];
  [EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED]: number;
  [EVENT.ALL_RECEIVE_MESSAGE_OPT_UPDATED]: QuietTime;

  [EVENT.PROFILE_UPDATED]: readonly UserProfile[];
  [EVENT.USER_STATUS_UPDATED]: readonly UserStatus[];
  [EVENT.BLACKLIST_UPDATED]: readonly string[];
  [EVENT.FRIEND_LIST_UPDATED]: readonly FriendProfile[];
  [EVENT.FRIEND_GROUP_LIST_UPDATED]: readonly FriendGroup[];
  [EVENT.FRIEND_APPLICATION_LIST_UPDATED]: FriendApplicationList;

  [EVENT.GROUP_LIST_UPDATED]: readonly GroupProfile[];
  [EVENT.GROUP_ATTRIBUTES_UPDATED]: AttributeChange & {
    readonly groupAttributes: Readonly<Record<string, string>>;
  };
  [EVENT.RICH_STATUS_CHANGED]: AttributeChange & {
    readonly richStatus: Readonly<Record<string, string>>;
  };
  [EVENT.GROUP_COUNTER_UPDATED]: {
    readonly groupID: string;
    readonly key: string;
    readonly value: number;
  };
  [EVENT.GROUP_ONLINE_MEMBER_COUNT_CHANGED]: { readonly groupID: string; readonly count: number };

  [SignalingEvent.NEW_INVITATION_RECEIVED]: Invitation & {
    readonly inviteeList: readonly string[];
  };
  [SignalingEvent.INVITEE_ACCEPTED]: Invitation & { readonly invitee: string };
  [SignalingEvent.INVITEE_REJECTED]: Invitation & { readonly invitee: string };
  [SignalingEvent.INVITATION_CANCELLED]: Invitation;
  [SignalingEvent.INVITATION_TIMEOUT]: Invitation & {
    readonly inviteeList: readonly string[];
    readonly isSelfTimeout: boolean;
    /** The notice that this client itself has sent. */
    readonly message?: ChatMessage;
  };
  [SignalingEvent.INVITATION_MODIFIED]: { readonly inviteID: string; readonly data?: string };
  [SignalingEvent.GROUP_LOST]: { readonly groupID: string };
}

/** The whole record that a listener gets. */
export type EventContents = {
  readonly [Name in keyof EventData]: { readonly name: Name; readonly data: EventData[Name] };
} & {
  readonly [EVENT.SDK_READY]: { readonly name: string };
  readonly [EVENT.SDK_NOT_READY]: { readonly name: string };
  readonly [EVENT.SDK_DESTROY]: { readonly SDKAppID?: number };
  readonly [EVENT.CONVERSATION_LIST_UPDATED]: {
    readonly name: string;
    /** Made when it is read. */
    readonly data: readonly ChatConversation[];
    readonly isSyncCompleted: boolean;
  };
};

/** Events that are declared but never sent have no content, and nobody can wait for them. */
export type EventName = keyof EventContents;
export type EventListenerOf<Name extends EventName> = (event: EventContents[Name]) => unknown;

/** Of a message to a group come the numbers of its readers, of any other the reader. */
type MessageReceipt =
  | {
      readonly messageID: string;
      readonly userID: string;
      readonly isPeerRead: true;
      readonly timestamp: number;
    }
  | {
      readonly messageID: string;
      readonly groupID: string;
      readonly readCount: number;
      readonly unreadCount: number;
    };

type UnpinnedMessage = Pick<ChatMessage, "ID" | "sequence" | "random" | "time" | "clientTime">;

interface AttributeChange {
  readonly groupID: string;
  readonly updatedKeyList: readonly string[];
  readonly deletedKeyList: readonly string[];
}

interface Invitation {
  readonly inviteID: string;
  readonly inviter: string;
  readonly groupID: string;
  /** The caller's own text. */
  readonly data: string;
}
