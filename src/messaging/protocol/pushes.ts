import type {
  C2cConversationRecord,
  C2cReadPosition,
  GroupConversationRecord,
} from "./conversations.ts";
import type { Flag } from "./connection.ts";
import type {
  C2cMessageRecord,
  GroupMessageRecord,
  GroupTipBody,
  MentionRecord,
  MessageElement,
  Revoker,
} from "./message-records.ts";
import type {
  ConvModifyPushType,
  GroupNoticeType,
  GroupType,
  KickType,
  PinOperation,
  RemindTypeNumber,
  UserStatus,
} from "./shared-values.ts";

export const PushCommand = {
  EVENTS: "im_open_push.msg_push",
  /** The same body and effect as `EVENTS`. */
  MORE_EVENTS: "im_open_push.multi_msg_push_ws",
  FORCED_OFFLINE: "im_open_status.stat_forceoffline",
  CONFIGURATION: "im_sdk_config_mgr.push_configv2",
  OVERLOAD: "OverLoadPush.notify2",
  STREAM: "StreamMsg.PushStreamHttp",
} as const;

/** One push carries one item, and each list of an item one element: the client handles the whole item once per element. */
export interface PushBody<Item = PushItem> {
  NeedAck: Flag;
  /** Named in the acknowledgement. */
  SessionData: string;
  /** 1 asks the client to fetch its offline messages. */
  Flag: Flag;
  EventArray: Item[];
}

export type PushItem =
  | NewC2cMessagePush
  | ModifiedC2cMessagePush
  | NewGroupMessagePush
  | ModifiedGroupMessagePush
  | PeerReadPush
  | OwnReadPush
  | OwnGroupReadPush
  | OwnReadAllPush
  | MentionPush
  | ConversationDeletedPush
  | ConversationPinnedPush
  | MessagesDeletedPush
  | RemindTypePush
  | DoNotDisturbPush
  | ProfilePush
  | StatusPush
  | BusinessPush
  | RevokedC2cMessagePush
  | RevokedGroupMessagePush
  | ReadReceiptPush
  | GroupReadReceiptPush
  | ReactionPush
  | ReactionSummaryPush
  | MessageExtensionPush
  | PinnedGroupMessagePush
  | GroupTipPush
  | GroupNoticePush
  | FriendPush;

/** Values of `Event`, where an item has one. */
export const PushEvent = {
  GROUP_TIP: 4,
  GROUP_NOTICE: 5,
  ONLINE_GROUP_TIP: 6,
  MENTION: 12,
  DO_NOT_DISTURB: 24,
  TOPIC_LATEST_MESSAGE: 26,
  BUSINESS: 100,
} as const;

export interface NewC2cMessagePush {
  C2cMsgArray: [C2cMessageRecord];
}

interface ModifiedMessage {
  /** This and the next four are those of the original message. */
  From_Account: string;
  MsgSeq: number;
  MsgRandom: number;
  MsgTimeStamp: number;
  MsgClientTime: number;
  MsgBody: MessageElement[];
  MsgVersion: number;
  CloudCustomData: string;
  /** Above 1 means risky content. */
  MsgCheckResult?: number;
}

export interface ModifiedC2cMessagePush {
  C2cMsgModNotifys: [ModifiedMessage & { To_Account: string }];
}

export interface NewGroupMessagePush {
  GroupMsgArray: [GroupMessageRecord];
}

export interface ModifiedGroupMessagePush {
  GroupMsgModNotifys: [ModifiedMessage & { GroupId: string; TopicId?: string }];
}

/** Tells a sender that the reader, named in `To_Account`, has read up to a time in seconds. */
export interface PeerReadPush {
  C2cNotifyMsgArray: [
    { C2cReadedReceipt: { To_Account: string; UinPairReadArray: [{ LastReadTime: number }] } },
  ];
}

/** Tells the reader's other instances; `From_Account` is the peer. */
export interface OwnReadPush {
  C2cNotifyMsgArray: [{ ReadC2cMsgNotify: { UinPairReadArray: [C2cReadPosition] } }];
}

export interface GroupReadPosition {
  GroupId: string;
  LastReadMsgSeq: number;
}

export interface OwnGroupReadPush {
  Event: 5;
  GroupTips: [
    {
      GroupInfo: { GroupId: string; GroupType: GroupType };
      MsgBody: { GroupReadInfoArray: [GroupReadPosition] };
    },
  ];
}

export interface OwnReadAllPush {
  C2CReadAllMsg: Flag;
  GroupReadInfoArray: GroupReadPosition[];
}

/** `MsgRandom` and `ClientSeq` name the notice when it is cleared. */
export interface MentionPush {
  Event: 12;
  GroupTips: [{ GroupAtTips: MentionRecord; MsgRandom: number; ClientSeq: number }];
}

/** A mention as the offline messages carry it. */
export interface OpenMention {
  Event: 12;
  GroupTips: [{ MsgBody: MentionRecord; MsgRandom: number; ClientSeq: number }];
}

export type PushedConversation = { Type: 1; Peer_Account: string } | { Type: 2; GroupId: string };

export interface ConversationDeletedPush {
  RecentContactMod: [
    {
      PushType: typeof ConvModifyPushType.CONV_DELETED;
      RecentContactDeleteItem: {
        RecentContactList: PushedConversation[];
        /** 1 when only the messages are gone. */
        StaysListed?: Flag;
      };
    },
  ];
}

export interface ConversationPinnedPush {
  RecentContactMod: [
    {
      PushType: typeof ConvModifyPushType.CONV_PINED | typeof ConvModifyPushType.CONV_UNPINED;
      RecentContactTopItem: { RecentContactList: PushedConversation[] };
    },
  ];
}

/** The user has deleted single messages of one conversation. */
export interface MessagesDeletedPush {
  RecentContactMod: [
    {
      PushType: typeof ConvModifyPushType.MESSAGES_DELETED;
      DeletedMessages: (Required<MessageIdentity> & { MsgTimeStamp: number })[];
      /** The conversation as the list shows it now. */
      SessionItem: (C2cConversationRecord | GroupConversationRecord)[];
    },
  ];
}

export interface RemindTypePush {
  C2cNotifyMsgArray: [
    { MuteNotificationsSync: { To_Account: string[]; MuteNotifications: RemindTypeNumber } },
  ];
}

export interface DoNotDisturbPush {
  Event: 24;
  Level: number;
  StartTime: number;
  EndTime: number;
  IsRepeated: Flag;
}

export interface ProfilePush {
  ProfileDataMod: [
    {
      Profile_Account: string;
      PushType: number;
      ProfileList: { Tag: string; ValueBytes: string | number }[];
    },
  ];
}

export interface StatusPush {
  UserStatusList: [
    {
      To_Account: string;
      Status: UserStatus;
      /** Base64 of UTF-8, as in everything that the service sends. */
      CustomStatus: string;
      Platform: string[];
    },
  ];
}

export interface BusinessPush {
  Event: 100;
  MsgContent: unknown;
}

export interface RevokedC2cMessage {
  From_Account: string;
  To_Account: string;
  MsgSeq: number;
  /** The random number of the message, spelled shorter here. */
  MsgRand: number;
  /** As in the message. */
  MsgTimeStamp?: number;
  RevokerInfo: Revoker;
  /** Whether it was one of the receiver's unread messages. */
  IsUnread?: Flag;
}

export interface RevokedC2cMessagePush {
  C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [RevokedC2cMessage] } }];
}

export interface RevokedGroupMessagePush {
  Event: 5;
  GroupTips: [
    {
      ToGroupId: string;
      GroupInfo: {
        GroupId: string;
        GroupType: GroupType;
        TopicId?: string;
        From_AccountNick?: string;
        From_AccountHeadurl?: string;
      };
      RevokerInfo: Revoker;
      MsgBody: {
        GroupWithdrawInfoArray: [
          MessageIdentity & {
            GroupId: string;
            TopicId?: string;
            MsgSeq: number;
            Random: number;
            RevokerInfo: Revoker;
            /** Whether it was one of the unread messages of whoever is told. */
            IsUnread?: Flag;
          },
        ];
      };
    },
  ];
}

/** The three parts of a message ID. */
export interface MessageIdentity {
  TinyId: string;
  MsgClientTime: number;
  MsgRandom?: number;
}

export interface ReadReceiptPush {
  C2cMsgInfo: [Required<MessageIdentity>];
  PeerReadTime: number;
  /** The reader. */
  Peer_Account: string;
}

export interface GroupReadReceiptPush {
  Event: 5;
  GroupTips: [
    {
      ToGroupId: string;
      GroupInfo: { GroupId: string; GroupType: GroupType };
      MsgBody: {
        GroupMsgReceiptList: [Required<MessageIdentity> & { ReadNum: number; UnreadNum: number }];
      };
    },
  ];
}

type MessageOfEitherKind =
  | { C2CMsgInfo: Required<MessageIdentity>; GroupMsgInfo?: undefined }
  | { GroupMsgInfo: Required<MessageIdentity>; C2CMsgInfo?: undefined };

export interface ReactionPush {
  MsgReactionNotify: MessageOfEitherKind & {
    Reaction: string;
    /** 1 added, 2 removed. */
    OperateType: 1 | 2;
  };
}

export interface ReactionSummaryPush {
  MsgReactionNotifyList: [
    MessageOfEitherKind & {
      MsgReactionSummary: { Reaction: string; Count: number; Reaction_Account: string[] }[];
    },
  ];
}

export interface MessageExtensionPush {
  MsgExtensionNotify: {
    /** 1 set, 2 delete, 3 clear. */
    MsgOptType: 1 | 2 | 3;
    TinyId: string;
    MsgLastSeq: number;
    ExtensionC2cMsgInfo?: { MsgClientTime: number; MsgRandom: number };
    ExtensionGroupMsgInfo?: { MsgClientTime: number; MsgRandom: number };
    SetKVInfo?: { MsgKeyValue: { Key: string; Value: string; Seq: number }[] }[];
    DeleteKVInfo?: { MsgKeyValue: { Key: string; Seq: number }[] }[];
    ClearKVInfo?: { ClearMsgSeq: number }[];
  };
}

export interface PinnedGroupMessagePush {
  Event: 6;
  GroupTips: [
    {
      ToGroupId: string;
      GroupInfo: { GroupId: string; GroupType: GroupType };
      MsgBody: {
        OpType: PinOperation;
        MsgOperatorMemberExtraInfo: { UserId: string; NickName: string; ImageUrl: string };
        PinnedMsg?: GroupMessageRecord;
        SdkGroupMessageId?: {
          SenderTinyId: string;
          ClientTime: number;
          Random: number;
          ServerTime: number;
          MsgSeq: number;
        };
      };
    },
  ];
}

interface GroupEventEntry<Body> {
  /** Addresses the message; `GroupInfo.GroupId` finds the group. Both are needed. */
  ToGroupId: string;
  From_Account: string;
  TinyId?: string;
  ClientSeq?: number;
  MsgSeq: number;
  MsgRandom: number;
  MsgClientTime: number;
  MsgTimeStamp: number;
  MsgPriority?: number;
  GroupInfo: {
    GroupId: string;
    GroupType: GroupType;
    GroupName?: string;
    GroupCode?: string;
    From_Account?: string;
    To_Account?: string;
    MsgFrom_AccountExtraInfo?: { NameCard?: string };
  };
  MsgBody: Body;
}

export type GroupTipEntry = GroupEventEntry<GroupTipBody>;

/** `Event` 4 is kept in the group's history, 6 is not. */
export interface GroupTipPush {
  Event: 4 | 6;
  GroupTips: [GroupTipEntry];
}

export interface GroupNoticeBody {
  ReportType: GroupNoticeType;
  Operator_Account?: string;
  MsgKey?: number | string;
  Authentication?: string;
  RemarkInfo?: string;
  MsgFlag?: string;
  UserDefinedField?: string;
  BanDuration?: number;
  MuteTime?: number;
  MemberList_Account?: string[];
  MsgMemberExtraInfoList?: GroupMemberBriefOfNotice[];
}

interface GroupMemberBriefOfNotice {
  UserId: string;
  NickName?: string;
  ImageUrl?: string;
}

export type GroupNoticeEntry = GroupEventEntry<GroupNoticeBody>;

export interface GroupNoticePush {
  Event: 5;
  GroupTips: [GroupNoticeEntry];
}

/** One kind of change in one push; the client reads only the first entry. */
export interface FriendPush {
  FriendListMod: [FriendChange];
}

export interface FriendChange {
  PushType?: number;
  From_Account: string;
  To_Account?: string;
  FriendAdd_Account?: string[];
  FriendDel_Account?: string[];
  BlackListAdd_Account?: string[];
  BlackListDel_Account?: string[];
  FrienPencydDel_Account?: string[];
  PendencyAdd?: {
    PendencyAdd_Account: string;
    AddSource: string;
    AddTime: number;
    AddWording: string;
    ProfileImNick: string;
  }[];
  FriendUpInfo?: [{ Friend_Account: string; SNS: { BytesTag: string; BytesValue: unknown }[] }];
  ReportTime?: number;
}

/** Body of the push that ends a log-in from outside. */
export interface ForcedOfflineBody {
  EventArray: [
    {
      C2cNotifyMsgArray: [
        {
          KickoutMsgNotify: {
            KickType: KickType;
            Instid: number;
            NewInstInfo: Record<never, never>;
          };
        },
      ];
    },
  ];
}

export interface OverloadBody {
  /** Last word of the command. */
  OverLoadServCmd: string;
  DelaySecs: number;
}

export interface StreamBody {
  StreamID: string;
  Chunks: {
    /** 0 data, 1 revoked. */
    EventType: Flag;
    Index: number;
    Markdown?: string;
    IsLast?: boolean;
    BinaryData?: string;
  }[];
  StopReason?: number;
}
