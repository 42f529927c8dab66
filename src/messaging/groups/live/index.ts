import type { SubPlugin } from "../../core/plugin-manager.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { GroupPlugin } from "../index.ts";

/**
 * Live groups, whose messages are fetched and not pushed. The plug-in `Group` takes this one in, and steps back for its
 * ways of joining, leaving and listing members.
 */
export const AVChatRoom: SubPlugin = {
  name: "AVChatRoom",

  install(core: PluginCore, group: GroupPlugin): void {
    // Nothing is followed before somebody joins, so that all of it can come then.
    const load = async () =>
      (await import("./live-group-actions.ts")).createLiveGroups(core, group);
    let loading: ReturnType<typeof load> | undefined;
    const loadOnce = () =>
      (loading ??= load().catch((error: unknown) => {
        loading = undefined;
        throw error;
      }));

    core.helper.registerLateApi({
      apiNames: [
        "joinGroup",
        "quitGroup",
        "dismissGroup",
        "getGroupOnlineMemberCount",
        "getGroupMemberList",
        "deleteGroupMember",
        "markGroupMemberList",
      ],
      load: async () => (await loadOnce()).actions,
    });
    const polling = {
      startMessageLongPolling: async (options: never) =>
        (await loadOnce()).foreignGroups.startMessageLongPolling(options),
      stopMessageLongPolling: async (options: never) =>
        (await loadOnce()).foreignGroups.stopMessageLongPolling(options),
    };
    core.helper.registerExperimentalAPI("startMessageLongPolling", polling);
    core.helper.registerExperimentalAPI("stopMessageLongPolling", polling);
  },
};
