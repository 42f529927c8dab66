/*
 * Builds the friend handlers and connects them to login, logout, destruction and friend pushes.
 * `install` has to run before the rest, because it sets the handlers that the other methods use.
 * After a login four lists are synced side by side; later, each push is read into one `FriendNews`
 * object and handed to the handlers it concerns. `Friend` is a single instance, so all importers
 * share its state.
 */
import { InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { FriendPush } from "../protocol/index.ts";
import { FriendApplicationHandler } from "./applications.ts";
import { BlacklistHandler } from "./blacklist.ts";
import { FriendGroupHandler } from "./friend-groups.ts";
import { FriendListHandler } from "./friend-list.ts";
import { type FriendNews, readFriendPush } from "./friend-push.ts";
import { FRIEND_LOGIN_MARKS, FRIEND_PARAMETER_RULES } from "./parameter-rules.ts";

/** Friends, friend requests, friend groups and the blacklist. */
class FriendPlugin {
  readonly name = "Friend";

  /**
   * The `!` marks promise the type checker that `install` fills these fields. Until then they are
   * `undefined`, and a method that uses them would throw.
   */
  private core!: PluginCore;
  private friendList!: FriendListHandler;
  private applications!: FriendApplicationHandler;
  private friendGroups!: FriendGroupHandler;
  private blacklist!: BlacklistHandler;

  install(core: PluginCore): void {
    core.ssoLog.debug("install", "friend install");
    this.core = core;
    this.friendList = new FriendListHandler(core);
    this.applications = new FriendApplicationHandler(core);
    // Takes the same friend list that this class updates, so the list has to be built first.
    this.friendGroups = new FriendGroupHandler(core, this.friendList);
    this.blacklist = new BlacklistHandler(core);

    const { helper, notificationCenter } = core;
    helper.registerValidateConfig({ auth: FRIEND_LOGIN_MARKS, params: FRIEND_PARAMETER_RULES });
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_STEP.FRIEND_AND_BLACKLIST_SYNC,
      this.handleLoginSuccess,
      this,
    );
    // Logout and destruction end in the same `reset`. It keeps the handler objects, so the next
    // login works with the same ones. `this` goes along because the method is passed without its
    // object.
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.FRIEND_LIST_MODIFIED,
      this.onFriendModified,
      this,
    );
  }

  /** Nothing waits for these. What fails comes with the next login or connection. */
  handleLoginSuccess(): void {
    // All four are started before any is finished, so none may count on the result of another.
    const syncs = [
      this.blacklist.syncBlacklistFromServer(),
      this.friendList.syncFriendListFromServer(),
      this.applications.syncFriendApplicationListFromServer(),
      this.friendGroups.syncFriendGroupListFromServer(),
    ];
    const { ssoLog } = this.core;
    // Each sync has its own `catch`: one failure neither hides the others nor becomes an unhandled
    // rejection.
    for (const sync of syncs) {
      sync.catch((error: unknown) =>
        ssoLog.debug("handleLoginSuccess", `friend ${safeStringify(error)}`),
      );
    }
  }

  /** Only the first entry of a push says something. */
  private onFriendModified({ FriendListMod: [change] }: FriendPush): void {
    if (!change) return;

    const news = readFriendPush(change, this.core.common.getCurrentUserID());
    this.blacklist.updateBlacklist(news);
    // Not awaited, so the steps below can run before the friend list is up to date and must not
    // depend on it.
    void this.updateFriends(news);
    if (news.friendUpdateInfo.length > 0) this.friendList.updateFriendInfo(news.friendUpdateInfo);
    if (news.addedApplicationList.length > 0) {
      this.applications.onApplicationAdded(news.addedApplicationList);
    }
    // A new friend has answered a request, or has been asked by one.
    if (news.removedApplicationList.length > 0 || news.addedFriendList.length > 0) {
      this.applications.onApplicationDeleted();
    }
    if (news.areApplicationsRead) this.applications.onApplicationRead();
  }

  /**
   * The order matters: removed friends leave their groups before the list changes, and added
   * friends reach the groups only once the list update has finished.
   */
  private async updateFriends(news: FriendNews): Promise<void> {
    this.friendGroups.handleFriendsRemoved(news.removedFriendList);
    await this.friendList.updateFriendList(news);
    this.friendGroups.handleFriendsAdded(news.addedFriendList);
  }

  private reset(): void {
    this.blacklist.reset();
    this.friendList.reset();
    this.applications.reset();
    this.friendGroups.reset();
  }
}

/**
 * The mark lets a bundler drop the instance when nothing uses `Friend`.
 */
export const Friend = /* @__PURE__ */ new FriendPlugin();
