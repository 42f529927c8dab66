import type {
  ChangedGroupSettings,
  GroupProfileRecord,
  GroupSettings,
  OnOff,
} from "../protocol/index.ts";
import type { GroupProfile } from "../records.ts";
import { fromWireCustomFields, toWireCustomFields } from "./custom-fields.ts";
import type { GroupNews } from "./group-profile.ts";

/**
 * What client and service say to each other of a group. Requests, the reading of records and tips, and what people may
 * settle all follow this table.
 */
const GROUP_FIELDS = {
  name: { wire: "Name", asked: "all", set: true, told: "GroupName" },
  avatar: { wire: "FaceUrl", asked: "all", set: true, told: "GroupFaceUrl" },
  introduction: { wire: "Introduction", asked: "all", set: true, told: "GroupIntroduction" },
  notification: { wire: "Notification", asked: "all", set: true, told: "GroupNotification" },
  joinOption: { wire: "ApplyJoinOption", asked: "all", set: true, told: "ApplyJoinOption" },
  inviteOption: { wire: "InviteJoinOption", asked: "all", set: true, told: "InviteJoinOption" },
  muteAllMembers: {
    wire: "ShutUpAllMember",
    readAs: "MuteAllMember",
    asked: "own",
    set: true,
    told: "ShutupAll",
    read: isOn,
    write: (isMuted: boolean) => (isMuted ? "On" : "Off"),
  },
  groupCustomField: {
    wire: "AppDefinedData",
    // In a list of its own.
    asked: false,
    set: true,
    told: "MsgAppDefinedData",
    read: fromWireCustomFields,
    write: toWireCustomFields,
  },

  type: { wire: "Type", asked: "all", set: false },
  ownerID: { wire: "Owner_Account", asked: "all", set: false, told: "Owner_Account" },
  createTime: { wire: "CreateTime", asked: "all", set: false },
  memberCount: { wire: "MemberNum", asked: "all", set: false },
  maxMemberCount: { wire: "MaxMemberNum", asked: "all", set: false },
  isSupportTopic: { wire: "SupportTopic", asked: false, set: false, read: isOn },
  nextMessageSeq: { wire: "NextMsgSeq", asked: "all", set: false },
  lastMessage: {
    wire: "LastMsgTime",
    asked: "all",
    set: false,
    read: (lastTime: number) => ({ lastTime }),
  },
  lastInfoTime: { wire: "LastInfoTime", asked: "all", set: false },
  infoSequence: { wire: "InfoSeq", asked: "own", set: false },
  muteUntil: { wire: "ShutUpUntil", asked: false, set: false },
  _lastRevokedTime: { wire: "LastRecallTime", asked: "own", set: false },
} as const satisfies {
  readonly [Name in Exclude<keyof GroupProfile, OtherField>]-?: LineOf<
    NonNullable<GroupNews[Name]>
  >;
};

/** The table, line by line. */
export const groupFields = /* @__PURE__ */ Object.entries(GROUP_FIELDS) as readonly [
  keyof GroupFields,
  Line & Partial<Converter<unknown>>,
][];

/** The client's form of a value from a record or a tip. */
export function readValue({ read }: Partial<Converter<unknown>>, value: unknown): unknown {
  return read && value !== undefined ? read(value as never) : value;
}

function isOn(value: OnOff | number): boolean {
  return value === "On" || value === 1;
}

/** These come in other ways: they are not of the group alone. */
type OtherField = "groupID" | "selfInfo" | "_groupAtInfoList";

/** Values that the service writes in another way than the client have to be converted. */
type LineOf<Value> =
  | Setting<NameOf<Value, GroupSettings>>
  | (Setting<keyof GroupSettings> & Converter<Value>)
  | Fact<NameOf<Value, Required<GroupProfileRecord>>>
  | (Fact<keyof GroupProfileRecord> & Pick<Converter<Value>, "read">);

interface Line {
  /** Its name on the wire. */
  readonly wire: keyof GroupProfileRecord;
  /** Its name in the service's records, where that isn't the one by which it is asked for and set. */
  readonly readAs?: keyof GroupProfileRecord;
  /** Whether requests ask for it: about all groups, or only about those that the user is in. */
  readonly asked: "all" | "own" | false;
  /** Whether people may set it. */
  readonly set: boolean;
  /** Its name in the tips that tell members of a change. */
  readonly told?: keyof ChangedGroupSettings;
}

interface Setting<Name extends keyof GroupSettings> extends Line {
  readonly wire: Name;
  readonly set: true;
  readonly told: keyof ChangedGroupSettings;
}

interface Fact<Name extends keyof GroupProfileRecord> extends Line {
  readonly wire: Name;
  readonly set: false;
}

interface Converter<Value> {
  /** From a record or a tip. */
  readonly read: (value: never) => Value;
  readonly write: (value: Value) => GroupSettings[keyof GroupSettings];
}

type NameOf<Value, Wire> = {
  [Name in keyof Wire]: Wire[Name] extends Value ? Name : never;
}[keyof Wire];

type GroupFields = typeof GROUP_FIELDS;
type FieldWith<Column> = {
  [Name in keyof GroupFields]: GroupFields[Name] extends Column ? Name : never;
}[keyof GroupFields];

export type SettableField = FieldWith<{ set: true }>;
export type ToldField = FieldWith<{ told: string }>;
