/*
 * Answers reads of group counters from memory while they are fresh, and sends changes to the
 * service. All methods work on the sets that GroupCounter keeps, which pushed changes alter as
 * well. Setting, increasing and decreasing share one path, which takes the resulting values from
 * the service's answer and never calculates them here.
 */
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { readPositiveNumber } from "../../core/utils/positive-number.ts";
import type { GroupCounterRecord, UpdateGroupCountersRequest } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import { pickValues, toRecord } from "../plain-records.ts";
import { type GroupCounter, readCounters } from "./group-counters.ts";

type Counters = Readonly<Record<string, number>>;
type Answer = Promise<ChatResponse<{ counters: Counters }>>;

interface Step {
  readonly groupID: string;
  readonly key: string;
  readonly value: number;
}

/**
 * Applies where the cloud configuration gives no usable time.
 */
const LIFETIME_MS = 30_000;

/** Reads and changes the counters of groups. */
export class CounterRequests {
  constructor(
    private readonly core: PluginCore,
    private readonly groupCounter: GroupCounter,
  ) {}

  /** Without keys all counters are meant. */
  async getGroupCounters({
    groupID,
    keyList,
  }: {
    readonly groupID: string;
    readonly keyList?: readonly string[];
  }): Answer {
    const set = this.groupCounter.setOf(groupID);
    const setting = this.core.store.get("cloudConfig")?.get("grp_counter_expire_time");
    // A new set has the time 0, so its first read fetches. With the default, counters fetched at
    // 100,000 are answered from memory at 129,999 and fetched again at 130,000.
    if (Date.now() - set.lastUpdateTime >= readPositiveNumber(setting, LIFETIME_MS)) {
      try {
        const answer = await this.core.common.buildAndSendPacket({
          servcmd: "group_open_http_svc.get_group_counter",
          data: { GroupId: groupID, BytesKey: set.avChatRoomKey },
        });
        // Emptied only once the answer is there, so a failed request leaves the old counters in
        // place. Without emptying, counters that the service no longer has would stay.
        set.counters.clear();
        for (const [key, value] of readCounters(answer.GroupCounter)) set.counters.set(key, value);
        // Pushed values with a lower number than this no longer change the set.
        set.groupCounterSeq = answer.GroupCounterSeq;
        set.lastUpdateTime = Date.now();
      } catch (error) {
        throw toChatError("getGroupCounters", error);
      }
    }
    // The keys only narrow the answer; the fetch brings all counters.
    return { code: 0, data: { counters: pickValues(set.counters, keyList) } };
  }

  async setGroupCounters({
    groupID,
    counters,
  }: {
    readonly groupID: string;
    readonly counters: Counters;
  }): Answer {
    // Values that are missing or not a number are sent as 0.
    const records = Object.entries(counters).map(([Key, value]) => ({ Key, Value: value || 0 }));
    return this.change(groupID, "Set", records);
  }

  /**
   * The value is the step, not the new total, which comes with the answer.
   */
  async increaseGroupCounter({ groupID, key, value }: Step): Answer {
    return this.change(groupID, "Increase", [{ Key: key, Value: value }]);
  }

  async decreaseGroupCounter({ groupID, key, value }: Step): Answer {
    return this.change(groupID, "Decrease", [{ Key: key, Value: value }]);
  }

  private async change(
    groupID: string,
    mode: UpdateGroupCountersRequest["Mode"],
    changes: GroupCounterRecord[],
  ): Answer {
    // This is the map of the set itself, so values written to it after the request are seen by
    // later reads.
    const { avChatRoomKey, counters } = this.groupCounter.setOf(groupID);
    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.update_group_counter",
        data: { GroupId: groupID, GroupCounter: changes, Mode: mode, BytesKey: avChatRoomKey },
      });
      const values = readCounters(answer.GroupCounter);
      // Only the counters in the answer are renewed, so lastUpdateTime stays as it is: the others
      // are no fresher than before.
      for (const [key, value] of values) counters.set(key, value);
      return { code: 0, data: { counters: toRecord(values) } };
    } catch (error) {
      // The mode becomes part of the operation's name, as in "IncreaseGroupCounter".
      throw toChatError(`${mode}GroupCounter`, error);
    }
  }
}
