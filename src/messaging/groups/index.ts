/*
 * Sets up the group features on a core: `install` builds one store of local groups and hands it to
 * the topics built after it, so what one of them changes there the others see. Operations needed
 * less early are registered behind dynamic imports. Sub-plug-ins come last, and once "AVChatRoom"
 * is among them, a matcher read at call time turns this plug-in's own handlers for some operations
 * away. Logout and destroy empty what is kept about the user's groups.
 */
import { InnerEvent } from "../core/events/event-names.ts";
import type { SubPlugin } from "../core/plugin-manager.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { GroupAttribute } from "./attributes/group-attributes.ts";
import { GroupCounter } from "./counters/group-counters.ts";
import { GroupProfiles } from "./group-profiles.ts";
import { JoinedGroups } from "./joined-groups.ts";
import { GroupDataHandler } from "./local-groups.ts";
import { GroupSystemNotification } from "./notices/group-notices.ts";
import { GroupTipsNotification } from "./notices/group-tips.ts";
import { createGroupRules } from "./parameter-rules.ts";

/**
 * Groups: the user's own, their members, what is set and counted in them, and who asks to join. Each topic listens to its
 * own pushes. The parameter rules of all stand together in `parameter-rules.ts`, and what a topic keeps about a group ends
 * with `groupDataHandler.whenLeft`.
 */
export class GroupPlugin {
  readonly name = "Group";
  /**
   * These four are set by `install` and undefined before it, whatever the `!` says to the type
   * checker.
   */
  groupDataHandler!: GroupDataHandler;
  groupProfiles!: GroupProfiles;
  groupAttribute!: GroupAttribute;
  groupCounter!: GroupCounter;

  private installedSubPlugins: string[] = [];

  install(core: PluginCore, subPlugins: readonly SubPlugin[] = []): void {
    const groups = new GroupDataHandler(core);
    const joinedGroups = new JoinedGroups(core, groups);
    this.groupDataHandler = groups;
    this.groupProfiles = new GroupProfiles(core, groups);
    this.groupAttribute = new GroupAttribute(core, groups);
    this.groupCounter = new GroupCounter(core, groups);
    // Emptied before the sub-plug-ins are gone through: a name left from an earlier `install`
    // would make `installSubPlugin` return early, and that sub-plug-in would register nothing with
    // the new core.
    this.installedSubPlugins = [];
    this.registerLateOperations(core);
    this.groupAttribute.start();
    this.groupCounter.start();
    new GroupTipsNotification(core, groups, joinedGroups).start();
    new GroupSystemNotification(core, groups, this.groupProfiles, joinedGroups).start();

    core.helper.registerValidateConfig(createGroupRules());
    // The first handler that takes a call runs, so the sub-plug-in's come behind those that step back for them.
    for (const subPlugin of subPlugins) this.installSubPlugin(core, subPlugin);

    // Resetting the joined groups also disowns a sync under way, so a page that arrives afterwards
    // isn't written into the emptied store.
    const forgetGroups = () => {
      joinedGroups.reset();
      this.groupProfiles.reset();
      groups.clearLocalGroup();
    };
    core.notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, forgetGroups);
    core.notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, forgetGroups);
  }

  getInstalledSubPlugins(): readonly string[] {
    return this.installedSubPlugins;
  }

  /**
   * The matcher of the operations that live groups have their own way of: `joinGroup`, `quitGroup`, `dismissGroup`,
   * `getGroupOnlineMemberCount`, `getGroupMemberList` and `deleteGroupMember`.
   */
  readonly isWithoutLiveGroups = (): boolean => !this.installedSubPlugins.includes("AVChatRoom");

  private registerLateOperations(core: PluginCore): void {
    const groups = this.groupDataHandler;
    core.helper.registerLateApi({
      apiNames: ["joinGroup", "quitGroup", "dismissGroup", "getGroupOnlineMemberCount"],
      load: async () => new (await import("./joining-and-leaving.ts")).GroupMembership(core, this),
      matcher: this.isWithoutLiveGroups,
    });
    // Without a matcher, these stay here even when live groups are installed.
    core.helper.registerLateApi({
      apiNames: ["createGroup", "searchGroupByID", "updateGroupProfile", "changeGroupOwner"],
      load: async () =>
        new (await import("./group-administration.ts")).GroupAdministration(core, groups),
    });
    core.helper.registerLateApi({
      apiNames: ["getGroupApplicationList", "handleGroupApplication"],
      load: async () => new (await import("./applications.ts")).GroupApplications(core, groups),
    });
    this.registerMemberOperations(core);
  }

  private registerMemberOperations(core: PluginCore): void {
    const { groupDataHandler: groups, isWithoutLiveGroups: matcher } = this;
    const loadList = async () =>
      new (await import("./members/member-list.ts")).GroupMemberList(core, groups);
    const loadChanges = async () =>
      new (await import("./members/member-changes.ts")).GroupMemberChanges(core, groups);
    // Taken off the helper and called without `this`, so it has to work unbound.
    const { registerLateApi } = core.helper;
    // Apart from the next registration, though both load the same class, because the matcher holds
    // for all names of one registration.
    registerLateApi({ apiNames: ["getGroupMemberList"], load: loadList, matcher });
    registerLateApi({ apiNames: ["getGroupMemberProfile"], load: loadList });
    registerLateApi({ apiNames: ["deleteGroupMember"], load: loadChanges, matcher });
    registerLateApi({
      apiNames: [
        "addGroupMember",
        "setGroupMemberMuteTime",
        "setGroupMemberRole",
        "setGroupMemberNameCard",
        "setGroupMemberCustomField",
      ],
      load: loadChanges,
    });
  }

  /**
   * A name given twice is installed once. It is noted after `install` has returned, so one that
   * throws isn't listed and the matcher goes on answering true. A sub-plug-in without an `install`
   * is listed all the same.
   */
  private installSubPlugin(core: PluginCore, subPlugin: SubPlugin): void {
    if (this.installedSubPlugins.includes(subPlugin.name)) return;

    subPlugin.install?.(core, this);
    this.installedSubPlugins.push(subPlugin.name);
  }
}

/**
 * The mark lets a bundler drop the instance where nothing uses it.
 */
export const Group = /* @__PURE__ */ new GroupPlugin();
