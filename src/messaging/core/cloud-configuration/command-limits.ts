import { ChatError } from "../errors/chat-error.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { readPositiveNumber } from "../utils/positive-number.ts";

interface Limit {
  readonly intervalSeconds: number;
  readonly count: number;
}

/** How often a command, named by its last word, may be sent within so many seconds. */
const DEFAULT_CMD_FREQUENCY_LIMITS: readonly (readonly [
  command: string,
  intervalSeconds: number,
  count: number,
])[] = [
  ["ws_get_user_status", 5, 20],
  ["ws_status_subscribe", 5, 20],
  ["ws_status_unsubscribe", 5, 20],
  ["get_group_self_member_info", 5, 20],
  ["modify_group_base_info", 1, 8],
  ["get_pendency", 1, 15],
  ["set_group_attr", 5, 10],
  ["modify_group_attr", 5, 10],
  ["delete_group_attr", 5, 10],
  ["clear_group_attr", 5, 10],
  ["get_group_attr", 5, 20],
  ["update_group_counter", 5, 20],
  ["get_group_counter", 5, 20],
  ["get_topic", 1, 10],
  ["read_all_unread_msg", 1, 1],
  ["query", 5, 20],
];

/** Refuses what would be sent too often, so that one busy screen cannot get the whole client refused. */
export class CommandLimits {
  private readonly limits = new Map<string, Limit>();
  /** What was sent in the running window of each command, refused attempts included. */
  private readonly calls = new Map<string, { readonly startTime: number; count: number }>();

  constructor() {
    this.reset();
  }

  checkMethodCallOverLimit(command: string): void {
    const limit = this.limits.get(command);
    if (!limit) return;

    const now = getSteadyTime();
    const call = this.calls.get(command);
    if (!call || now - call.startTime > limit.intervalSeconds * 1_000) {
      this.calls.set(command, { startTime: now, count: 1 });
      return;
    }
    call.count++;
    if (call.count > limit.count) {
      throw new ChatError({
        functionName: command,
        code: ERROR_CODE.TOO_MANY_REQUESTS,
        replacement1: command,
      });
    }
  }

  /** The service's own limits come as the text of a list and take the places of those built in. */
  takeCloudLimits(text: string | undefined): void {
    if (!text) return;

    try {
      const limits = JSON.parse(text) as { cmd: string; interval: unknown; count: unknown }[];
      for (const { cmd, interval, count } of limits) {
        const limit = {
          intervalSeconds: readPositiveNumber(interval, 0),
          count: readPositiveNumber(count, 0),
        };
        if (limit.intervalSeconds && limit.count) this.limits.set(cmd, limit);
      }
    } catch (error) {
      console.warn("The limits of the cloud configuration cannot be read:", error);
    }
  }

  /** Commands that only the service has limited stay limited. */
  reset(): void {
    this.calls.clear();
    for (const [command, intervalSeconds, count] of DEFAULT_CMD_FREQUENCY_LIMITS) {
      this.limits.set(command, { intervalSeconds, count });
    }
  }
}
