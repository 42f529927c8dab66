import { GroupNoticeType, type FriendChange, type PushItem } from "#messaging/protocol";

/** How a client that was away hears of a kind of news. */
type Rule<Item> =
  /** It asks for these by itself, or needs them only while it is there. */
  | "fetched"
  /** Nothing else brings it: it is kept until the client has confirmed it. */
  | "kept"
  /**
   * Kept as well, but the newest about the same subject is enough. Whatever others can cause without end belongs here.
   * Null when one is about something that no other replaces.
   */
  | ((item: Item) => readonly unknown[] | null);

type Notice = Extract<PushItem, { C2cNotifyMsgArray: unknown }>;
type Numbered = Extract<PushItem, { Event: number }>;

/** These stand beside the field that names the kind. */
type FurtherField = "GroupReadInfoArray" | "PeerReadTime" | "Peer_Account";

type FieldOf<Item> = Item extends unknown ? keyof Item : never;
type NoticeName = FieldOf<Notice["C2cNotifyMsgArray"][0]>;
type ListName = Exclude<FieldOf<Exclude<PushItem, Notice | Numbered>>, FurtherField>;

/** The number of the event, the name of a notice between two users, or else the field that holds the news. */
type PushKind = Numbered["Event"] | NoticeName | ListName;

type ItemOf<Kind extends PushKind> = Kind extends number
  ? Extract<Numbered, { Event: Kind }>
  : Kind extends NoticeName
    ? { C2cNotifyMsgArray: [Extract<Notice["C2cNotifyMsgArray"][0], Record<Kind, unknown>>] }
    : Extract<PushItem, Record<Kind, unknown>>;

/** How somebody's stay in a group ends. Its members can take the same person in and out without end. */
const ENDS_OF_STAYS: readonly GroupNoticeType[] = [
  GroupNoticeType.REMOVED,
  GroupNoticeType.DISMISSED,
  GroupNoticeType.BANNED_FROM_LIVE_GROUP,
];

/** A new kind of push needs its line here. */
const RULES: { readonly [Kind in PushKind]: Rule<ItemOf<Kind>> } = {
  C2cMsgArray: "fetched",
  GroupMsgArray: "fetched",
  WithdrawC2cMsgNotify: "fetched",
  UserStatusList: "fetched",
  4: "fetched",
  6: "fetched",
  12: "fetched",
  100: "fetched",

  24: "kept",
  C2CReadAllMsg: "kept",
  MuteNotificationsSync: "kept",
  RecentContactMod: "kept",
  MsgReactionNotify: "kept",

  5: ({ GroupTips: [{ MsgBody, GroupInfo }] }) => {
    if ("ReportType" in MsgBody) {
      const { ReportType } = MsgBody;
      // No later invitation replaces the end: it may be to another group that has taken the ID.
      if (ENDS_OF_STAYS.includes(ReportType)) return [GroupInfo.GroupId, "out"];
      if (ReportType === GroupNoticeType.INVITED) return [GroupInfo.GroupId, "in"];
      if (ReportType === GroupNoticeType.APPLICATION_SETTLED) return [GroupInfo.GroupId, "settled"];
    }
    if (!("GroupMsgReceiptList" in MsgBody)) return null;
    const [{ TinyId, MsgClientTime, MsgRandom }] = MsgBody.GroupMsgReceiptList;
    return [TinyId, MsgClientTime, MsgRandom];
  },
  MsgExtensionNotify: ({ MsgExtensionNotify: change }) => [
    change.TinyId,
    change.ExtensionC2cMsgInfo ?? change.ExtensionGroupMsgInfo,
    change.SetKVInfo?.map(({ MsgKeyValue }) => MsgKeyValue.map(({ Key }) => Key)),
    change.DeleteKVInfo?.map(({ MsgKeyValue }) => MsgKeyValue.map(({ Key }) => Key)),
  ],
  C2cMsgModNotifys: ({ C2cMsgModNotifys: [message] }) => [
    message.From_Account,
    message.To_Account,
    message.MsgClientTime,
    message.MsgRandom,
  ],
  GroupMsgModNotifys: ({ GroupMsgModNotifys: [message] }) => [message.GroupId, message.MsgSeq],
  MsgReactionNotifyList: ({ MsgReactionNotifyList: [message] }) => [
    message.C2CMsgInfo ?? message.GroupMsgInfo,
    ...message.MsgReactionSummary.map(({ Reaction }) => Reaction),
  ],
  C2cMsgInfo: ({ C2cMsgInfo: [message] }) => [message],
  C2cReadedReceipt: ({ C2cNotifyMsgArray: [{ C2cReadedReceipt }] }) => [
    C2cReadedReceipt.To_Account,
  ],
  ReadC2cMsgNotify: ({ C2cNotifyMsgArray: [{ ReadC2cMsgNotify }] }) => [
    ReadC2cMsgNotify.UinPairReadArray[0].From_Account,
  ],
  ProfileDataMod: ({ ProfileDataMod: [{ Profile_Account, ProfileList }] }) => [
    Profile_Account,
    ...ProfileList.map(({ Tag }) => Tag),
  ],
  FriendListMod: ({ FriendListMod: [change] }) => [
    change.From_Account,
    subjectOfFriendChange(change),
  ],
};

/** What a request says may change, and whom it concerns doesn't. Other changes say nothing else. */
function subjectOfFriendChange({ PendencyAdd, ...change }: FriendChange): object {
  return { ...change, applicants: PendencyAdd?.map((request) => request.PendencyAdd_Account) };
}

export function isKept(item: PushItem): boolean {
  return ruleOf(item) !== "fetched";
}

/** How the subjects begin by which a user's clients tell each other of the profile and the friends: they fetch both only once. */
export function subjectsOfOwnNews(userId: string): readonly string[] {
  const kinds: readonly PushKind[] = ["ProfileDataMod", "FriendListMod"];
  return kinds.map((kind) => JSON.stringify([kind, userId]).slice(0, -1));
}

/** Tells apart what a kept push is about; null when none takes the place of another. */
export function subjectOf(item: PushItem): string | null {
  const rule = ruleOf(item);
  const subject = typeof rule === "function" ? rule(item) : null;
  return subject && JSON.stringify([kindOf(item), ...subject]);
}

function ruleOf(item: PushItem): Rule<PushItem> {
  return RULES[kindOf(item)] as Rule<PushItem>;
}

function kindOf(item: PushItem): PushKind {
  if ("Event" in item) return item.Event;
  const named = "C2cNotifyMsgArray" in item ? item.C2cNotifyMsgArray[0] : item;
  return Object.keys(named).find((field) => Object.hasOwn(RULES, field)) as PushKind;
}
