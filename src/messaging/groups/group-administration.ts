/*
 * Turns what callers want of a group into requests to the service, and brings the local groups in
 * line once the service has agreed. Which options are settings, and how they are written, comes
 * from the table in groupFields. Creation checks the options, sends them and then keeps the group;
 * changes of settings or owner end in one shared step that stores the news and announces it.
 * Updates of settings wait for each other, while the other operations don't. Failures reach the
 * caller as chat errors that name the operation.
 */
import { pick } from "es-toolkit";

import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isCommunity } from "../core/shared/conversation-ids.ts";
import { t } from "../core/shared/last-message.ts";
import { LONG_BREAK_MS } from "../core/shared/service-requests.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type {
  CreateGroupRequest,
  GroupSettings as SettingsRecord,
  GroupType,
} from "../protocol/index.ts";
import type { ChatResponse, CustomField, GroupProfile } from "../records.ts";
import { toWireCustomFields } from "./custom-fields.ts";
import { GROUP_ERROR_CODE } from "./error-codes.ts";
import { groupFields, type SettableField } from "./group-fields.ts";
import { createGroupProfile } from "./group-profile.ts";
import { readGroupRecord } from "./group-records.ts";
import type { GroupDataHandler } from "./local-groups.ts";

type Answer = Promise<ChatResponse<{ group: GroupProfile }>>;

/** What people say of a group when they create or change it. */
type GroupSettings = {
  /**
   * Exclude takes the empty string only out of unions of literals; a field that is a plain string
   * still accepts it.
   */
  [Name in SettableField]?: Readonly<Exclude<GroupProfile[Name], "">>;
};

interface CreateGroupOptions extends Omit<GroupSettings, "muteAllMembers"> {
  readonly name: string;
  readonly type: string;
  /** The service chooses one for those who don't. */
  readonly groupID?: string;
  readonly maxMemberNum?: number;
  readonly memberList?: readonly {
    readonly userID: string;
    readonly memberCustomField?: readonly CustomField[];
  }[];
  /** Of communities alone. */
  readonly isSupportTopic?: boolean;
}

interface UpdateGroupOptions extends GroupSettings {
  readonly groupID: string;
}

const CREATABLE_TYPES: readonly string[] = [
  TYPES.GRP_PUBLIC,
  TYPES.GRP_WORK,
  TYPES.GRP_MEETING,
  TYPES.GRP_AVCHATROOM,
  TYPES.GRP_COMMUNITY,
];
/** In groups of other types it is settled how people join. */
const TYPES_WITH_JOIN_OPTION: readonly string[] = [TYPES.GRP_PUBLIC, TYPES.GRP_COMMUNITY];

/** What the service is asked for about groups that the user may not be in. */
const GROUP_PUBLIC_INFO_FILTER = groupFields
  .filter(([, { asked }]) => asked === "all")
  .map(([, { wire }]) => wire);

/** The form in which all clients know the message that opens a new group's conversation. */
const CREATION_MESSAGE = { businessID: "group_create", version: 4 };

/** Creates groups, finds them, and changes what they are and whose. */
export class GroupAdministration {
  /**
   * The end of the queue of updates. It never rejects, so one failed update doesn't stop those
   * behind it.
   */
  private lastUpdate: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  async createGroup(options: CreateGroupOptions): Answer {
    try {
      // Within the try, so that refused options reach the caller in the same form as a failed
      // request.
      checkNewGroup(options);
      const request = readNewGroup(options);
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.create_group",
        data: request,
        timeout: LONG_BREAK_MS,
      });
      // The ID is read from the answer, since the caller may have given none. Accounts over their
      // limit don't make the creation fail; they are only logged.
      const { GroupId: groupID, OverJoinedGroupLimit_Account: overLimitIDs = [] } = answer;
      const group = this.keepNewGroup(groupID, options, answer.MemberNum);
      return answerWithLog(
        { group },
        `createGroup ok, type:${options.type} groupID:${groupID} overLimitUserIDList:${overLimitIDs}`,
      );
    } catch (error) {
      throw toChatError("createGroup", error, { moreMessage: ` groupID:${options.groupID}` });
    }
  }

  /** Finds groups of others too. */
  async searchGroupByID(groupID: string): Answer {
    try {
      const { GroupInfo: [record] = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_group_public_info",
        data: { GroupIdList: [groupID], GroupBasePublicInfoFilter: GROUP_PUBLIC_INFO_FILTER },
      });
      // The request can succeed while the record in it carries an error. If there is no record at
      // all, the error has no code, only the text.
      if (!record || record.ErrorCode) {
        const message = record?.ErrorInfo ?? `The service says nothing of the group ${groupID}`;
        throw new ChatError({ code: record?.ErrorCode, message });
      }
      return { code: 0, data: { group: createGroupProfile(readGroupRecord(record, groupID)) } };
    } catch (error) {
      throw toChatError("searchGroupByID", error);
    }
  }

  /** One after the other: the late answer to an earlier change would bring back what the next one has replaced. */
  updateGroupProfile(options: UpdateGroupOptions): Answer {
    // The caller receives the promise with its error, and only the copy for the queue swallows it.
    // Of two calls the second is sent after the first has been answered or has failed, even if
    // they are about different groups.
    const update = this.lastUpdate.then(() => this.changeSettings(options));
    this.lastUpdate = update.catch(() => {});
    return update;
  }

  private async changeSettings(options: UpdateGroupOptions): Answer {
    const { groupID } = options;
    // This runs when the update's turn comes, so the options and the local group are read as they
    // are then, not as they were at the call.
    const settings = this.withUsefulOptions(groupID, pickSettings(options));
    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.modify_group_base_info",
        data: { ...writeSettings(settings), GroupId: groupID },
      });
    } catch (error) {
      const moreMessage = `options:${safeStringify(options)}`;
      throw toChatError("updateGroupProfile", error, { moreMessage });
    }
    // Reached only after the service has accepted, so a refused update leaves the local group
    // untouched.
    const group = this.change({ ...settings, groupID });
    return answerWithLog({ group }, `groupID:${groupID}`);
  }

  async changeGroupOwner({
    groupID,
    newOwnerID,
  }: {
    readonly groupID: string;
    readonly newOwnerID: string;
  }): Answer {
    try {
      // The type is known only for local groups. For others this check lets the request through,
      // and the service decides.
      if (this.groups.getLocalGroup(groupID)?.type === TYPES.GRP_AVCHATROOM) {
        throw new ChatError({ code: GROUP_ERROR_CODE.LIVE_GROUP_KEEPS_OWNER });
      }
      // Naming oneself is refused without a request.
      if (newOwnerID === this.core.common.getCurrentUserID()) {
        throw new ChatError({ code: GROUP_ERROR_CODE.ALREADY_OWNER });
      }
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.change_group_owner",
        data: { GroupId: groupID, NewOwner_Account: newOwnerID },
      });
    } catch (error) {
      throw toChatError("changeGroupOwner", error);
    }
    return { code: 0, data: { group: this.change({ groupID, ownerID: newOwnerID }) } };
  }

  /** A live group is no group of the user's before he has joined it. */
  private keepNewGroup(
    groupID: string,
    options: CreateGroupOptions,
    memberCount: number | undefined,
  ): GroupProfile {
    const { type, isSupportTopic = false } = options;
    // Only communities can have topics: for a public group isSupportTopic becomes false even if
    // the caller asked for it.
    const hasTopics = type === TYPES.GRP_COMMUNITY && isSupportTopic;
    const news = {
      ...pickNewSettings(options),
      groupID,
      type,
      ownerID: this.core.common.getCurrentUserID(),
      isSupportTopic: hasTopics,
      memberCount,
    };
    // Returned without being stored, so neither the list of groups nor a conversation changes.
    if (type === TYPES.GRP_AVCHATROOM) return createGroupProfile(news);

    this.groups.updateLocalGroup([news]);
    // There may be one from an earlier group of the same ID.
    this.groups.updateConversationGroupProfile(groupID);
    // A community with topics is stored as well, but gets neither the message nor the list event
    // here.
    if (!hasTopics) {
      this.announceCreation(groupID, type);
      this.groups.emitGroupListUpdate();
    }
    // Relies on updateLocalGroup having stored the group just above.
    return this.groups.getLocalGroup(groupID)!;
  }

  /** Opens the conversation for all members. A group without it is a group all the same. */
  private announceCreation(groupID: string, type: string): void {
    const isForMany = type === TYPES.GRP_COMMUNITY;
    const { messageFactory, messageSender } = this.core.message;
    const message = messageFactory.createCustomMessage({
      to: groupID,
      conversationType: TYPES.CONV_GROUP,
      payload: {
        data: JSON.stringify({
          ...CREATION_MESSAGE,
          content: t(isForMany ? "CREATE_COMMUNITY" : "CREATE_GROUP"),
          cmd: isForMany ? 1 : 0,
          opUser: this.core.common.getCurrentUserID(),
        }),
      },
    });
    // Not awaited, so the creation doesn't wait for the message. The catch is needed, as a failure
    // would otherwise be an unhandled rejection.
    messageSender.sendMessage(message!).catch((error: unknown) => {
      this.core.ssoLog.warn("createGroup", `group_create message: ${safeStringify(error)}`);
    });
  }

  private withUsefulOptions(groupID: string, settings: GroupSettings): GroupSettings {
    const group = this.groups.getLocalGroup(groupID);
    // Without a local group the type is unknown, and the settings go out as they are.
    if (!group || !settings.joinOption || TYPES_WITH_JOIN_OPTION.includes(group.type)) {
      return settings;
    }
    const text = `joinOption is unavailable for Work/Meeting/AVChatRoom groupID:${groupID}`;
    this.core.ssoLog.warn("updateGroupProfile", text);
    // Only the join option is dropped, in a copy. For a work group a new name in the same call is
    // still sent.
    return { ...settings, joinOption: undefined };
  }

  /** The record of a group that is not the user's own is made for the answer alone. */
  private change(news: Parameters<typeof createGroupProfile>[0]): GroupProfile {
    if (!this.groups.hasLocalGroup(news.groupID)) return createGroupProfile(news);

    // Stored first and announced afterwards, so that the list event follows the new state.
    this.groups.updateLocalGroup([news]);
    this.groups.emitGroupListUpdate();
    return this.groups.getLocalGroup(news.groupID)!;
  }
}

function checkNewGroup({ type, groupID }: CreateGroupOptions): void {
  if (!CREATABLE_TYPES.includes(type)) {
    throw new ChatError({ code: GROUP_ERROR_CODE.UNKNOWN_GROUP_TYPE });
  }
  // The form of the ID and the type must agree in both directions: a community's ID with a public
  // type is refused, and so is an ordinary ID with the community type. Without an ID there is
  // nothing to compare.
  if (groupID && isCommunity({ groupID }) !== (type === TYPES.GRP_COMMUNITY)) {
    throw new ChatError({ code: GROUP_ERROR_CODE.GROUP_ID_DOES_NOT_FIT_TYPE });
  }
}

function readNewGroup(options: CreateGroupOptions): CreateGroupRequest {
  const { type, memberList } = options;
  const settings = pickNewSettings(options);
  // The settings are a fresh object, so this doesn't touch the caller's options.
  if (!TYPES_WITH_JOIN_OPTION.includes(type)) settings.joinOption = undefined;
  // writeSettings returns an entry for each line of the table, with undefined for those that
  // aren't settings, such as Type and SupportTopic. The spread must therefore come first, or it
  // would wipe out the values given below.
  return {
    ...writeSettings(settings),
    Name: options.name,
    Type: type as GroupType,
    GroupId: options.groupID,
    MaxMemberCount: options.maxMemberNum,
    MemberList:
      type === TYPES.GRP_AVCHATROOM
        ? undefined
        : memberList?.map(({ userID, memberCustomField }) => ({
            Member_Account: userID,
            AppMemberDefinedData: memberCustomField && toWireCustomFields(memberCustomField),
          })),
    SupportTopic: type === TYPES.GRP_COMMUNITY ? (options.isSupportTopic ? 1 : 0) : undefined,
    webPushFlag: 1,
  };
}

/** Silence is for groups that exist. */
function pickNewSettings(options: GroupSettings): GroupSettings {
  // The undefined comes after the spread, so it also wins over a value from callers that the types
  // don't hold back.
  return { ...pickSettings(options), muteAllMembers: undefined };
}

/** Callers may hand over more than belongs into a group's record. */
function pickSettings(options: GroupSettings): GroupSettings {
  // The table decides what is a setting, so a field marked there as settable is let through
  // without a change here.
  const names = groupFields.filter(([, { set }]) => set).map(([name]) => name as SettableField);
  return pick(options, names);
}

function writeSettings(settings: GroupSettings): Partial<SettingsRecord> {
  const fields = groupFields.map(([name, { wire, write }]) => {
    const value = settings[name as SettableField];
    // A true muteAllMembers becomes "On" under ShutUpAllMember. A setting that is left out must
    // skip the conversion: write would turn a missing muteAllMembers into "Off" and so lift the
    // silence with each unrelated update, and it would throw on missing custom fields.
    return [wire, write && value !== undefined ? write(value) : value];
  });
  return Object.fromEntries(fields);
}
