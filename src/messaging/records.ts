/** The records that the messaging client hands to the application and keeps in its stores. */
import type { LastMessageSource } from "./core/shared/last-message.ts";
import type { GroupRole, InviteOption, JoinOption, RemindType } from "./protocol/index.ts";

export interface ChatResponse<Data> {
  readonly code: 0;
  readonly data: Data;
}

export interface ProfileCustomField {
  readonly key: string;
  readonly value: unknown;
}

export interface UserProfile {
  userID: string;
  nick: string;
  gender: string;
  birthday: number;
  location: string;
  selfSignature: string;
  allowType: string;
  language: number;
  avatar: string;
  messageSettings: number;
  adminForbidType: string;
  level: number;
  role: number;
  lastUpdatedTime: number;
  profileCustomField: ProfileCustomField[];
}

export type ConversationType = "C2C" | "GROUP" | "@KOV#SYSTEM";
export type MessageFlow = "in" | "out";
export type MessageStatus = "unSend" | "success" | "fail";
export type MessagePriority = "High" | "Normal" | "Low" | "Lowest";

export interface QuoteInfo {
  readonly msgID: string;
  readonly messageTime: number;
  readonly messageSequence: number;
}

export interface RevokerInfo {
  userID: string;
  nick?: string;
  avatar?: string;
  reason?: string;
  revoker?: string;
  revokerFromUin?: unknown;
}

export interface ReadReceiptInfo {
  readCount?: number;
  unreadCount?: number;
  isPeerRead?: boolean;
  timestamp: number;
}

/** How many have answered a message with the same reaction, and the first of them. */
export interface MessageReaction {
  readonly reactionID: string;
  readonly totalUserCount: number;
  readonly partialUserList: readonly Pick<UserProfile, "userID" | "nick" | "avatar">[];
  readonly reactedByMyself: boolean;
}

/** The summary of the latest message that a conversation shows. */
export interface LastMessage {
  lastTime: number;
  lastSequence: number;
  fromAccount: string;
  messageForShow: string;
  payload: object | null;
  type: string;
  isRevoked: boolean;
  cloudCustomData: string;
  onlineOnlyFlag: boolean;
  nick: string;
  nameCard: string;
  version: number;
  isPeerRead: boolean;
  revoker: string | null;
}

/** A mention of the current user in a group that nobody has looked at yet. */
export interface GroupAtInfo {
  from: string;
  groupID: string;
  topicID?: string;
  messageSequence: number;
  atTypeArray: number[];
  /** These two name the notice when it is cleared at the service; a mention from the group list has none. */
  __random?: number;
  __sequence?: number;
}

/** A group as its members see it. The client keeps one record of each and hands the same one to everybody. */
export interface GroupProfile {
  groupID: string;
  name: string;
  avatar: string;
  type: string;
  introduction: string;
  notification: string;
  ownerID: string;
  /** Times are seconds. */
  createTime: number;
  selfInfo: OwnMembership;
  lastMessage: {
    lastTime: number;
    lastSequence: number;
    fromAccount: string;
    messageForShow: string;
  };
  nextMessageSeq: number;
  memberCount: number;
  maxMemberCount: number;
  joinOption: JoinOption | "";
  inviteOption: InviteOption | "";
  groupCustomField: CustomField[];
  muteAllMembers: boolean;
  isSupportTopic: boolean;
  infoSequence?: number;
  lastInfoTime?: number;
  /** Until when the user may not write. */
  muteUntil?: number;
  _lastRevokedTime: number;
  _groupAtInfoList: readonly {
    groupID: string;
    groupAtType: number[];
    sequence: number;
    from: string;
  }[];
}

/** The current user in a group. */
export interface OwnMembership {
  userID: string;
  role: GroupRole | "";
  nameCard: string;
  messageRemindType: RemindType | "";
  joinTime: number | "";
  /** The user has read up to here. */
  readedSequence: number;
  excludedUnreadSequenceList?: number[];
  memberCustomField?: CustomField[];
}

/** Somebody in a group. */
export interface GroupMemberProfile {
  userID: string;
  avatar: string;
  nick: string;
  role: GroupRole | "";
  /** Times are seconds. */
  joinTime: number | "";
  nameCard: string;
  /** Until when the member may not write. */
  muteUntil: number;
  memberCustomField: CustomField[];
  isOnline: boolean;
}

export interface CustomField {
  readonly key: string;
  readonly value: string;
}

/** What a conversation knows of its group: all of it as soon as the profile has come. */
export type ConversationGroup = Pick<GroupProfile, "groupID"> &
  Partial<Omit<GroupProfile, "selfInfo" | "lastMessage">> & {
    selfInfo: Partial<OwnMembership>;
    lastMessage: Partial<GroupProfile["lastMessage"]>;
  };

/** How one conversation changes by a batch of messages. An empty text leaves its last message alone. */
export interface ConversationUpdateEntry {
  conversationID: string;
  type: ConversationType;
  subType?: string;
  unreadCount: number;
  lastMessage: LastMessageSource | "";
}

/** One of several users for whom an operation did not work. */
export interface UserFailure {
  readonly userID: string;
  readonly code: number;
  readonly message: string;
}

/** What a request that was refused, or got no answer, rejects with inside the client. */
export interface FailedRequest {
  readonly errorCode: number;
  readonly errorInfo: string;
  readonly data?: unknown;
}
