import { SubStore } from "./sub-store.ts";

/** View state that the screens share with each other. Only they write it and know the records' shapes. */
export interface CustomState {
  activeConversation?: unknown;
  currentContactInfo?: unknown;
  currentContactListKey?: string;
  currentContactSearchResult?: unknown;
  currentContactSearchingStatus?: boolean;
  isShowConversationHeader?: boolean;
  isShowMessagePopMenu?: boolean;
  isShowSelectFriendComponent?: boolean;
  memberList?: unknown;
  multipleForwardMessageID?: {
    readonly isMergeForward: boolean;
    readonly messageIDList: readonly string[];
  };
  selectedReactionMessageID?: string;
  singleForwardMessageID?: string;
}

export class CustomStore extends SubStore<CustomState> {
  constructor() {
    super(() => ({}));
  }
}
