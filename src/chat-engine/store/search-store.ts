import type {
  FoundGroupProfile,
  GroupProfile,
  GroupSearchOptions,
  MessageSearchOptions,
  UserProfile,
  UserSearchOptions,
} from "#messaging";
import type { TextIn } from "#texts";

import type { ConversationModel } from "../models/conversation-model.ts";
import type { GroupModel } from "../models/group-model.ts";
import type { MessageModel } from "../models/message-model.ts";
import { SubStore } from "./sub-store.ts";

export interface SearchState {
  searchMessagesResult: SearchResult<FoundMessages>;
  searchChatMessagesResult: SearchResult<FoundMessages>;
  searchUserResult: SearchResult<FoundUser>;
  searchGroupResult: SearchResult<FoundGroup>;
  searchMessageParams: SearchParams;
  searchChatMessageParams: SearchParams;
  searchUserParams: SearchParams;
  searchGroupParams: SearchParams;
  error: unknown;

  /** What the pieces of the search screens tell each other. */
  currentSearchInputValue?: ForSearch<string>;
  /** What stands in the field, searched for or not. */
  currentSearchTypedText?: ForSearch<string>;
  currentSearchMessageType?: ForSearch<SearchTypeEntry>;
  currentSearchMessageTime?: ForSearch<SearchTimeEntry>;
  currentSearchingStatus?: { readonly isSearching: boolean; readonly searchType: SearchType };
  isShowInConversationSearch?: boolean;
}

/** "global" looks through all conversations, "conversation" through the open one. */
export type SearchType = "global" | "conversation";

interface ForSearch<Value> {
  readonly value: Value;
  readonly searchType: SearchType;
}

/** Messages of some kinds. The label is a key of the "QEPSearch" namespace. */
export interface SearchTypeEntry {
  readonly key: string;
  readonly label: TextIn<"QEPSearch">;
  readonly value: readonly string[];
}

/** A time to search in; both numbers are in seconds. */
export interface SearchTimeEntry {
  readonly key: string;
  readonly label: TextIn<"QEPSearch">;
  readonly value: {
    /** The end; 0 for now. */
    readonly timePosition: number;
    /** How long before the end it begins; 0 for no limit. */
    readonly timePeriod: number;
  };
}

export interface SearchResult<Entry> {
  resultList: Entry[];
  hasMore: boolean;
  cursor: string;
  /** What was asked for; none before the first search. */
  params: SearchParams | undefined;
  totalCount: number;
}

export interface SearchParams extends MessageSearchOptions, UserSearchOptions, GroupSearchOptions {
  /** In place of a list with this one. */
  readonly keyword?: string;
}

/** The messages found in one conversation, newest first. */
export interface FoundMessages {
  readonly conversation?: ConversationModel;
  /** There can be more than are listed. */
  readonly messageCount: number;
  readonly messageList: readonly MessageModel[];
}

export interface FoundUser {
  readonly profile: UserProfile;
  readonly relation: string;
}

export interface FoundGroup {
  readonly groupInfo: GroupModel | GroupProfile | FoundGroupProfile;
  readonly conversation?: ConversationModel;
}

export class SearchStore extends SubStore<SearchState> {
  constructor() {
    super(() => ({
      searchMessagesResult: noResult(),
      searchChatMessagesResult: noResult(),
      searchUserResult: noResult(),
      searchGroupResult: noResult(),
      searchMessageParams: {},
      searchChatMessageParams: {},
      searchUserParams: {},
      searchGroupParams: {},
      error: null,
    }));
  }
}

function noResult<Entry>(): SearchResult<Entry> {
  return { resultList: [], hasMore: false, cursor: "", params: undefined, totalCount: 0 };
}
