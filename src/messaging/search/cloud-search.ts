/*
 * Runs four keyword searches at the service, for messages, users, group members and groups, and
 * turns each answer into one page of client records. The public methods share one path: they map
 * their options to a command's request, `ask` sends it and turns a failure into a thrown error,
 * the found entries are converted, and `toPage` wraps them up. Nothing is remembered between
 * calls, so a caller gets the next page by passing back the cursor of the last one along with the
 * same options.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { createC2cMessage, createGroupMessage } from "../messages/receiving/received-message.ts";
import {
  type C2cMessageRecord,
  type AnswerBody,
  type CommandRequest,
  ErrorCode,
  type GroupMessageRecord,
  type GroupType,
} from "../protocol/index.ts";
import type { ChatResponse, UserProfile } from "../records.ts";

interface SearchOptions {
  readonly keywordList?: readonly string[];
  /** Whether any or all of the keywords have to be there. */
  readonly keywordListMatchType?: string;
  /** Of the page before this one. */
  readonly cursor?: string;
  /**
   * When missing, 100 for messages and 20 for the other searches.
   */
  readonly count?: number;
}

export interface MessageSearchOptions extends SearchOptions {
  /**
   * Without it the search covers all conversations, and one with several hits comes back with its
   * count alone.
   */
  readonly conversationID?: string;
  readonly senderUserIDList?: readonly string[];
  readonly messageTypeList?: readonly string[];
  /** Seconds: the end of the time that is searched, and how long it is. */
  readonly timePosition?: number;
  readonly timePeriod?: number;
}

export interface UserSearchOptions extends SearchOptions {
  readonly gender?: string;
  readonly miniBirthday?: number;
  readonly maxBirthday?: number;
}

export interface GroupSearchOptions extends SearchOptions {
  readonly groupTypeList?: readonly string[];
}

interface MemberSearchOptions extends GroupSearchOptions {
  readonly groupIDList?: readonly string[];
}

interface FoundPage<Entry> {
  readonly searchResultList: Entry[];
  /** Empty or missing on the last page. */
  readonly cursor?: string;
  /**
   * The service's own number, not adjusted when entries are filtered out or members are gathered
   * into groups.
   */
  readonly totalCount: number;
}

interface FoundConversation {
  readonly conversationID: string;
  readonly messageCount: number;
  /** Empty when all conversations were searched and this one has several. */
  readonly messageList: ChatMessage[];
}

/** What everybody may know of a group. */
export interface FoundGroupProfile {
  readonly groupID: string;
  readonly name: string;
  readonly type: GroupType;
  readonly avatar: string;
  readonly introduction?: string;
  readonly memberCount?: number;
  readonly ownerTinyID?: string;
  readonly ownerID?: string;
  readonly ownerNick?: string;
  readonly joinOption?: string;
  readonly inviteOption?: string;
}

interface FoundMembers {
  readonly groupInfo: Pick<FoundGroupProfile, "groupID" | "name" | "type" | "avatar">;
  readonly memberList: { userID: string; nick: string; nameCard: string; avatar: string }[];
}

/**
 * Ties each request to its answer type in `ask`. A command added here also gets named error codes,
 * as `nameCode` makes an exception for the message search alone.
 */
type SearchCommand =
  | "message_search.query"
  | "user_search.query"
  | "group_member_search.query"
  | "group_search.query";

const USUAL_MESSAGE_COUNT = 100;
const USUAL_COUNT = 20;
/**
 * Upper bound for birthdays when a search gives only the lower one.
 */
const OPEN_END = 2 ** 32 - 1;
const USER_NOT_FOUND = "@OXR#NOT_FOUND";

/** Only these have a name in place of their number. */
const NAMED_CODES = new Map<unknown, string>([
  [ErrorCode.SEARCH_UNAVAILABLE, "SearchUnable"],
  [ErrorCode.SEARCH_BAD_PARAMETERS, "SearchParamsError"],
  [ErrorCode.SEARCH_OVER_LIMIT, "SearchOverLimit"],
]);

/** Asks the service what there is to the keywords, page by page. */
export class CloudSearchApi {
  constructor(private readonly core: PluginCore) {}

  async searchCloudMessages(
    options: MessageSearchOptions,
  ): Promise<ChatResponse<FoundPage<FoundConversation>>> {
    const { conversationID = "", count = USUAL_MESSAGE_COUNT } = options;
    // Both checks are called without their object, so they must not rely on `this`. The same goes
    // for `createProfile` in the user search.
    const { isC2CConv, isGroupConv } = this.core.common;
    // The request wants bare IDs, so the type prefix is cut off: "C2Calice" becomes "alice" and
    // "GROUPg1" becomes "g1". The match type goes out as text here, while the other searches send
    // a number.
    const answer = await this.ask("searchCloudMessages", "message_search.query", {
      Count: count,
      KeywordList: copy(options.keywordList),
      MatchType: options.keywordListMatchType as "or" | "and" | undefined,
      SendUserIDList: copy(options.senderUserIDList),
      MsgTypeList: copy(options.messageTypeList),
      ...this.timeRange(options),
      Cursor: options.cursor,
      PeerAccount: isC2CConv(conversationID) ? conversationID.slice(3) : undefined,
      GroupID: isGroupConv(conversationID) ? conversationID.slice(5) : undefined,
    });
    // A `GroupID` decides both the prefix of the conversation ID and which kind of record the
    // messages are read as. With no conversation asked for, a count of 3 gives an empty list and a
    // count of 1 gives that message; a search within one conversation keeps all that came.
    const found = answer?.ConversationMsgs?.map(
      ({ Count, MsgList, GroupID, UserID }): FoundConversation => ({
        conversationID: GroupID ? `${TYPES.CONV_GROUP}${GroupID}` : `${TYPES.CONV_C2C}${UserID}`,
        messageCount: Count,
        messageList:
          !conversationID && Count > 1
            ? []
            : MsgList.map((record) =>
                GroupID
                  ? createGroupMessage(record as GroupMessageRecord)
                  : createC2cMessage(record as C2cMessageRecord),
              ),
      }),
    );
    return toPage(options, answer, found);
  }

  async searchCloudUsers(
    options: UserSearchOptions,
  ): Promise<ChatResponse<FoundPage<UserProfile>>> {
    const { gender, miniBirthday, maxBirthday } = options;
    // A lower bound alone needs an upper one beside it; with neither, both fields stay undefined
    // and birthdays don't limit the search.
    const openEnd = miniBirthday === undefined ? undefined : OPEN_END;
    const answer = await this.ask("searchCloudUsers", "user_search.query", {
      ...toKeywordSearch(options),
      UserBirthStart: miniBirthday,
      UserBirthEnd: maxBirthday ?? openEnd,
      Gender: gender,
    });
    const { createProfile } = this.core.user.userProfile;
    // Entries without an ID, or with the mark for an unknown user, are dropped before a profile is
    // made of them, so a page may hold fewer users than were asked for.
    const found = answer?.Users?.filter(({ UserID }) => UserID && UserID !== USER_NOT_FOUND).map(
      ({ UserID, ProfileItems }) =>
        createProfile(
          UserID,
          ProfileItems.map(({ Tag, StrValue }) => ({ tag: Tag, value: StrValue })),
        ),
    );
    return toPage(options, answer, found);
  }

  /** One entry a group, with those of its members who were found. */
  async searchCloudGroupMembers(
    options: MemberSearchOptions,
  ): Promise<ChatResponse<FoundPage<FoundMembers>>> {
    const answer = await this.ask("searchCloudGroupMembers", "group_member_search.query", {
      ...toKeywordSearch(options),
      GroupType: copy(options.groupTypeList) as GroupType[] | undefined,
      GroupIdList: copy(options.groupIDList),
    });
    // The answer lists members, not groups. Rows for g1, g2, g1 become two entries, g1 with two
    // members and g2 with one, in the order in which each group first appeared. The map lasts for
    // one call, so a group whose members spread over two pages has an entry on each.
    const groups = new Map<string, FoundMembers>();
    for (const member of answer?.GroupMembers ?? []) {
      const { GroupID: groupID, GroupName: name, GroupType: type, GroupFaceUrl: avatar } = member;
      const group = groups.get(groupID) ?? {
        groupInfo: { groupID, name, type, avatar },
        memberList: [],
      };
      groups.set(groupID, group);
      group.memberList.push({
        userID: member.GroupMemberUserID,
        nick: member.GroupMemberUserName,
        nameCard: member.GroupMemberNameCard,
        avatar: member.GroupMemberAvatar ?? "",
      });
    }
    return toPage(options, answer, [...groups.values()]);
  }

  async searchCloudGroups(
    options: GroupSearchOptions,
  ): Promise<ChatResponse<FoundPage<FoundGroupProfile>>> {
    const answer = await this.ask("searchCloudGroups", "group_search.query", {
      ...toKeywordSearch(options),
      GroupType: copy(options.groupTypeList) as GroupType[] | undefined,
    });
    const found = answer?.Groups?.map((group): FoundGroupProfile => ({
      groupID: group.GroupID,
      name: group.GroupName,
      type: group.GroupType,
      avatar: group.GroupFaceUrl,
      introduction: group.GroupIntroduction,
      memberCount: group.GroupMemberNum,
      ownerTinyID: group.GroupOwnerTinyID,
      ownerID: group.GroupOwnerUserID,
      ownerNick: group.GroupOwnerUserName,
      joinOption: group.GroupAddOption,
      inviteOption: group.GroupInviteOption,
    }));
    return toPage(options, answer, found);
  }

  /** Nothing when the service has answered without a body. */
  private async ask<Name extends SearchCommand>(
    functionName: string,
    servcmd: Name,
    data: CommandRequest<Name>,
  ): Promise<AnswerBody<Name> | undefined> {
    try {
      // Awaited inside the `try`, or a failed sending would slip past the `catch`.
      const answer = await this.core.common.buildAndSendPacket({ servcmd, data });
      if (!answer || answer.ErrorCode === 0) return answer;

      const { ErrorCode: code, ErrorInfo: message } = answer;
      // Lands in the `catch` below, so refusals and failed sendings leave by the same way.
      throw new ChatError({ functionName, code, message });
    } catch (error) {
      throw nameCode(toChatError(functionName, error), servcmd);
    }
  }

  /** In seconds of the service's clock. */
  private timeRange({ timePosition = 0, timePeriod = 0 }: MessageSearchOptions) {
    // A position of 0 or less counts as not given; the period then reaches back from the service's
    // present time.
    const end = timePosition > 0 ? timePosition : undefined;
    const start = (end ?? this.core.timeManager.getServerTimeSeconds()) - timePeriod;
    // Position 1000 with period 200 searches from 800 to 1000. With period 2000 the start would be
    // negative and is left out, as it is without a period.
    return { StartTime: timePeriod > 0 && start >= 0 ? start : undefined, EndTime: end };
  }
}

/**
 * Anything but "and" as match type, a missing one too, is sent as 0.
 */
function toKeywordSearch(options: SearchOptions) {
  return {
    Count: options.count ?? USUAL_COUNT,
    Keywords: copy(options.keywordList),
    KeywordMatchType: options.keywordListMatchType === "and" ? (1 as const) : (0 as const),
    Cursor: options.cursor,
  };
}

/**
 * Gives the request an array of its own, apart from the caller's read-only one. A missing list
 * stays missing and an empty one stays empty.
 */
function copy(values: readonly string[] | undefined): string[] | undefined {
  return values && [...values];
}

function toPage<Entry>(
  { keywordList, keywordListMatchType, cursor, count }: SearchOptions,
  answer: { readonly TotalCount: number; readonly Cursor?: string } | undefined,
  searchResultList: Entry[] = [],
): ChatResponse<FoundPage<Entry>> {
  // The cast only satisfies the type: without an answer the data has neither a list nor a total.
  if (!answer) return { code: 0, data: {} as FoundPage<Entry> };

  const { TotalCount: totalCount, Cursor = "" } = answer;
  // `JSON.stringify` leaves out undefined options, so the log text shows just what the caller set,
  // plus the total.
  const search = JSON.stringify({ keywordList, keywordListMatchType, cursor, count, totalCount });
  return answerWithLog({ searchResultList, cursor: Cursor, totalCount }, search);
}

/** Callers know some errors by a name in place of the number; a search for messages has one of them alone. */
function nameCode(error: ChatError, servcmd: SearchCommand): object {
  // Over the limit, a user search fails with "SearchOverLimit", but a message search keeps the
  // number.
  const isNamed = servcmd !== "message_search.query" || error.code === ErrorCode.SEARCH_UNAVAILABLE;
  const code = isNamed ? NAMED_CODES.get(error.code) : undefined;
  // Changes the error itself, which keeps its message and stack. Its code may now be text, hence
  // the plain `object` as return type.
  return code ? Object.assign(error, { code }) : error;
}
