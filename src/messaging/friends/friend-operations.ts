/*
 * Describes, as a type alone, the friend methods that a client gains. The signatures are picked
 * from the classes that implement them, so a change of parameters there carries over to callers
 * here without a second declaration. Nothing of it exists at run time, and the imports are
 * type-only, so naming the classes that are loaded late doesn't load them.
 */
import type { FriendApplicationAnswers } from "./application-answers.ts";
import type { FriendApplicationHandler } from "./applications.ts";
import type { BlacklistHandler } from "./blacklist.ts";
import type { BlacklistChanges } from "./blacklist-changes.ts";
import type { FriendGroupChanges } from "./friend-group-changes.ts";
import type { FriendGroupHandler } from "./friend-groups.ts";
import type { FriendListHandler } from "./friend-list.ts";
import type { Friendships } from "./friendships.ts";

/** What the client can do about friends once the plug-in is installed. */
export interface FriendOperations
  extends
    Pick<FriendListHandler, "getFriendProfile">,
    Pick<Friendships, "addFriend" | "updateFriend" | "deleteFriend" | "checkFriend">,
    Pick<
      FriendApplicationAnswers,
      | "acceptFriendApplication"
      | "refuseFriendApplication"
      | "deleteFriendApplication"
      | "setFriendApplicationRead"
    >,
    Pick<
      FriendGroupChanges,
      | "createFriendGroup"
      | "deleteFriendGroup"
      | "addToFriendGroup"
      | "removeFromFriendGroup"
      | "renameFriendGroup"
    >,
    Pick<BlacklistChanges, "addToBlacklist" | "removeFromBlacklist"> {
  /**
   * These four lists go by shorter names than their methods, so Pick can't be used. The names have
   * to agree with the apiName under which each method is registered.
   */
  getFriendList: FriendListHandler["getFriendListFromCache"];
  getFriendApplicationList: FriendApplicationHandler["getFriendApplicationListFromCache"];
  getFriendGroupList: FriendGroupHandler["getFriendGroupListFromCache"];
  getBlacklist: BlacklistHandler["getBlacklistFromCache"];
}
