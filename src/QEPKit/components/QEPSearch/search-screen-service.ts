import {
  KitConstants,
  QEPCore,
  QEPFriendService,
  QEPGroupService,
  QEPUserService,
  type CallableService,
} from "#chat-engine";

const { NAME, METHOD } = KitConstants.QEPSearch.SERVICE;

interface SearchedIDs {
  readonly userID?: string;
  readonly groupID?: string;
}

/** Finds people and groups by their exact IDs, for every part of the app. Failures reach the caller. */
export class SearchScreenService implements CallableService {
  constructor() {
    QEPCore.getInstance().registerService(NAME, this);
  }

  onCall(method: string, params?: unknown): unknown {
    const { userID = "", groupID = "" } = (params ?? {}) as SearchedIDs;
    switch (method) {
      case METHOD.SEARCH_GROUP:
        return this.searchGroup(groupID);
      case METHOD.SEARCH_USER:
        return this.searchUser(userID);
      case METHOD.SEARCH_FRIEND:
        return this.searchFriend(userID);
      case METHOD.SEARCH_GROUP_MEMBER:
        return this.searchGroupMember(groupID, userID);
      default:
        return undefined;
    }
  }

  searchGroup(groupID: string): ReturnType<QEPGroupService["searchGroupByID"]> {
    return QEPGroupService.getInstance().searchGroupByID(groupID);
  }

  searchUser(userID: string): ReturnType<QEPUserService["getUserProfile"]> {
    return QEPUserService.getInstance().getUserProfile({ userIDList: [userID] });
  }

  searchFriend(userID: string): ReturnType<QEPFriendService["getFriendProfile"]> {
    return QEPFriendService.getInstance().getFriendProfile({ userIDList: [userID] });
  }

  searchGroupMember(
    groupID: string,
    userID: string,
  ): ReturnType<QEPGroupService["getGroupMemberProfile"]> {
    return QEPGroupService.getInstance().getGroupMemberProfile({ groupID, userIDList: [userID] });
  }
}

export const searchScreenService = new SearchScreenService();
