/*
 * Registers one object with the core in two roles: as a service that other parts call by method
 * name, and as the provider of a toolbar entry. A call runs through onCall, which picks the IDs
 * out of the parameters and hands them to the search methods; those ask the user, friend or group
 * service and return its result untouched. The toolbar entry only sets a flag through searchView.
 */
import {
  KitConstants,
  QEPCore,
  QEPFriendService,
  QEPGroupService,
  QEPUserService,
  type CallableService,
  type ExtensionItem,
  type ExtensionProvider,
} from "#chat-engine";

import { chatSearchIcon } from "../../assets/icons/search.ts";
import { searchView } from "./search-view.ts";

const { NAME, METHOD } = KitConstants.QEPSearch.SERVICE;
const { EXT_ID: INPUT_MORE } = KitConstants.QEPChat.EXTENSION.INPUT_MORE;

const TOOL_WEIGHT = 3000;

/**
 * Both are optional, as a caller gives just what its method needs: a member search takes both, a
 * group search only groupID.
 */
interface SearchedIDs {
  readonly userID?: string;
  readonly groupID?: string;
}

/**
 * Finds people and groups by their exact IDs, for every part of the app; failures reach the caller. Adds the search
 * in the open conversation to the chat's toolbar.
 */
export class SearchScreenService implements CallableService, ExtensionProvider {
  /**
   * Creating an instance is enough to register it, so a second one would register under the same
   * names again.
   */
  constructor() {
    const core = QEPCore.getInstance();
    core.registerService(NAME, this);
    core.registerExtension(INPUT_MORE, this);
  }

  onGetExtension(extensionID: string): ExtensionItem[] {
    // Other extension points get an empty list, so the entry appears in this one alone.
    if (extensionID !== INPUT_MORE) return [];
    return [
      {
        weight: TOOL_WEIGHT,
        text: "搜索",
        icon: chatSearchIcon,
        data: { name: "search" },
        listener: {
          // Starts fetching the panel before the click. Modules are cached, so coming near again
          // loads nothing twice.
          onApproached: () => import("./ConversationSearch.vue"),
          onClicked: () => searchView.showInConversation(true),
        },
      },
    ];
  }

  onCall(method: string, params?: unknown): unknown {
    // Without parameters both IDs become "", and destructuring does not throw. A null ID would
    // pass as null, since defaults replace only undefined.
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
      // An unknown method is answered with undefined, not with an error.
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

/**
 * Importing this module creates the instance and thereby registers it.
 */
export const searchScreenService = new SearchScreenService();
