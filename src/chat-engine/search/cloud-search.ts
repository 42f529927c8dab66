import {
  TYPES,
  type ChatMessage,
  type ChatResponse,
  type FoundGroupProfile,
  type UserProfile,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { MessageModel } from "../models/message-model.ts";
import type {
  FoundGroup,
  FoundMessages,
  FoundUser,
  SearchParams,
  SearchResult,
} from "../store/search-store.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
/** Nothing when the same page was asked for again. */
type SearchAnswer<Entry> = Promise<ChatResponse<FoundPage<Entry>> | undefined>;

interface FoundPage<Entry> {
  readonly searchResultList: readonly Entry[];
  /** Where the next page begins; none after the last. */
  readonly cursor?: string;
  readonly totalCount: number;
  /** What was asked for; the engine adds it. */
  readonly params?: SearchParams;
}

/** The messages of one conversation, as the client finds them. */
interface FoundConversation {
  readonly conversationID: string;
  readonly messageCount: number;
  readonly messageList: readonly ChatMessage[];
}

const SearchResultType = {
  MESSAGE: "message",
  CHAT_MESSAGE: "chat_message",
  USER: "user",
  GROUP: "group",
} as const;
type SearchKind = (typeof SearchResultType)[keyof typeof SearchResultType];

const { MESSAGE, CHAT_MESSAGE, USER, GROUP } = SearchResultType;

/** Where the store keeps the results of each kind, and what was searched for. */
const storeKeys = {
  [MESSAGE]: { result: "searchMessagesResult", params: "searchMessageParams" },
  [CHAT_MESSAGE]: { result: "searchChatMessagesResult", params: "searchChatMessageParams" },
  [USER]: { result: "searchUserResult", params: "searchUserParams" },
  [GROUP]: { result: "searchGroupResult", params: "searchGroupParams" },
} as const satisfies Record<SearchKind, object>;

/** Searches messages, users and groups at the service and keeps the results in the store. */
export class QEPSearch extends ClientAccess {
  private static instance: QEPSearch | undefined;

  /** The page of each kind that was asked for last. A list that is scrolled asks for the next one several times. */
  private readonly latestCursors = new Map<SearchKind, string | undefined>();

  static getInstance(): QEPSearch {
    return (this.instance ??= new QEPSearch());
  }

  /** In one conversation, when the parameters name it, else in all. */
  searchCloudMessages(params: SearchParams): SearchAnswer<FoundMessages> {
    return this.search(params.conversationID ? CHAT_MESSAGE : MESSAGE, params, async (request) => {
      const page = await this.ask("searchCloudMessages", request);
      return withEntries(
        page,
        await Promise.all(page.data.searchResultList.map(this.showMessages)),
      );
    });
  }

  searchCloudUsers(params: SearchParams): SearchAnswer<FoundUser> {
    return this.search(USER, params, async (request) => {
      const page = await this.ask("searchCloudUsers", request);
      return withEntries(page, this.showUsers(page.data.searchResultList));
    });
  }

  searchCloudGroups(params: SearchParams): SearchAnswer<FoundGroup> {
    return this.search(GROUP, params, async (request) => {
      const page = await this.ask("searchCloudGroups", request);
      return withEntries(page, page.data.searchResultList.map(this.showGroup));
    });
  }

  /** An answer to a search that the user has given up meanwhile changes nothing in the store. */
  private async search<Entry>(
    kind: SearchKind,
    params: SearchParams,
    request: (options: SearchParams) => Answer<FoundPage<Entry>>,
  ): SearchAnswer<Entry> {
    const search = this.begin(kind, params);
    if (!search) return undefined;

    const isCurrent = () => this.store.getData("search", storeKeys[kind].params) === search;
    try {
      const answer = await request(toRequest(params));
      if (isCurrent()) this.addPage(kind, params, answer.data);
      return { ...answer, data: { ...answer.data, params } };
    } catch (error) {
      if (isCurrent()) {
        this.latestCursors.delete(kind);
        this.store.update("search", "error", error);
      }
      throw error;
    }
  }

  /** Answers the stored parameters of the search that this page belongs to, or nothing for a page that is repeated. */
  private begin(kind: SearchKind, params: SearchParams): SearchParams | undefined {
    const keys = storeKeys[kind];
    const stored = this.store.getData("search", keys.params);
    const isNextPage = Boolean(params.cursor) && describe(stored) === describe(params);
    if (isNextPage && this.latestCursors.get(kind) === params.cursor) return undefined;

    this.latestCursors.set(kind, params.cursor);
    if (isNextPage) return stored;

    // A copy, which tells this search from the next one for the same words.
    const search = { ...params };
    this.store.reset("search", [keys.result]);
    this.store.update("search", keys.params, search);
    return search;
  }

  private addPage<Entry>(
    kind: SearchKind,
    params: SearchParams,
    { searchResultList: entries, cursor = "", totalCount }: FoundPage<Entry>,
  ): void {
    const { result: key } = storeKeys[kind];
    const known = this.store.getData("search", key).resultList as Entry[];
    const resultList =
      kind === CHAT_MESSAGE
        ? joinMessages(known as FoundMessages[], entries as readonly FoundMessages[])
        : [...known, ...entries];
    const result = { resultList, params, hasMore: cursor !== "", cursor, totalCount };
    this.store.update("search", key, result as SearchResult<never>);
  }

  private readonly showMessages = async ({
    conversationID,
    messageList,
    ...found
  }: FoundConversation): Promise<FoundMessages> => ({
    ...found,
    messageList: messageList
      .map((message) => new MessageModel(message))
      .toSorted((one, other) => other.time - one.time),
    conversation: await this.getEngine().QEPConversation.getConversationModel(conversationID),
  });

  private showUsers(profiles: readonly UserProfile[]): FoundUser[] {
    const friends = this.store.getData("friend", "friendList");
    const friendIDs = new Set(friends.map(({ userID }) => userID));
    const profilesByID = new Map(profiles.map((profile) => [profile.userID, profile]));
    return Array.from(profilesByID.values(), (profile) => ({
      profile,
      relation: friendIDs.has(profile.userID)
        ? TYPES.SNS_TYPE_BOTH_WAY
        : TYPES.SNS_TYPE_NO_RELATION,
    }));
  }

  private readonly showGroup = (group: FoundGroupProfile): FoundGroup => {
    const { groupID } = group;
    const joinedGroups = this.store.getData("group", "groupList");
    return {
      groupInfo: joinedGroups.find((joined) => joined.groupID === groupID) ?? group,
      conversation: this.store.getConversationModel(`${TYPES.CONV_GROUP}${groupID}`),
    };
  };
}

function withEntries<Entry>(
  answer: ChatResponse<FoundPage<unknown>>,
  searchResultList: readonly Entry[],
): ChatResponse<FoundPage<Entry>> {
  return { ...answer, data: { ...answer.data, searchResultList } };
}

/** The client knows only lists of keywords. */
function toRequest({ keyword, ...options }: SearchParams): SearchParams {
  const { keywordList, keywordListMatchType = "or" } = options;
  return { ...options, keywordList: keyword ? [keyword] : keywordList, keywordListMatchType };
}

/** What is searched for, whichever page. */
function describe({ cursor: _cursor, ...params }: SearchParams): string {
  return JSON.stringify(params);
}

/** All pages of a search in one conversation make one entry. */
function joinMessages(known: FoundMessages[], page: readonly FoundMessages[]): FoundMessages[] {
  if (known.length === 0) return [...page];
  if (page.length === 0) return known;

  const messageList = [...known[0].messageList, ...page[0].messageList];
  return [{ ...page[0], messageList }];
}
