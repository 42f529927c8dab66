import type { PluginCore } from "../../core/plugin-services.ts";

const DEFAULTS = {
  /** Milliseconds between two requests for new messages. */
  polling_interval: 300,
  /** Anything but 0 asks for messages with short keys. */
  polling_simplified_msg: 0,
  polling_count_limit: 20,
  /** After so many answers without messages the requests come less often. */
  polling_no_msg_count: 20,
  polling_interval_plus: 2000,
} as const;

const MEMBER_LIST_LIMIT = { interval: 30, count: 4 };

/** A setting of the application, or what is usual without one. */
export function readPollingSetting(core: PluginCore, name: keyof typeof DEFAULTS): number {
  const value = Number.parseInt(core.store.get("cloudConfig")?.get(name) ?? "", 10);
  return Number.isNaN(value) ? DEFAULTS[name] : value;
}

/** How many lists of members may be asked for within how many seconds. */
export function readMemberListLimit(core: PluginCore): { interval: number; count: number } {
  try {
    const text = core.store.get("cloudConfig")?.get("av_members_freq_limit") ?? "{}";
    const { interval, count } = JSON.parse(text) as Partial<typeof MEMBER_LIST_LIMIT>;
    if (Number(interval) > 0 && Number(count) > 0) {
      return { interval: Number(interval), count: Number(count) };
    }
  } catch {
    core.ssoLog.warn("getGroupMemberList", "av_members_freq_limit is no JSON");
  }
  return MEMBER_LIST_LIMIT;
}
