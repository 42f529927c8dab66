import { readNumber } from "#common";

import { EVENT, InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { oncePerItem } from "../../core/events/once-per-item.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type {
  GroupCounterRecord,
  GroupTipEntry,
  PushedGroupCounters,
} from "../../protocol/index.ts";
import type { GroupDataHandler } from "../local-groups.ts";

/** What the client knows of a group's counters. */
export interface CounterSet {
  /** When all of them were fetched, in milliseconds. */
  lastUpdateTime: number;
  /** The number of the last change that is taken in. */
  groupCounterSeq: number;
  /** What opens the counters of a live group. */
  readonly avChatRoomKey?: string;
  readonly counters: Map<string, number>;
}

const DELETED = 1;
const NEW_VALUES: readonly number[] = [0, 2];

/** Numbers that the members of a group count together. */
export class GroupCounter {
  private readonly sets = new Map<string, CounterSet>();

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  start(): void {
    const { helper, notificationCenter } = this.core;
    helper.registerLateApi({
      apiNames: [
        "getGroupCounters",
        "setGroupCounters",
        "increaseGroupCounter",
        "decreaseGroupCounter",
      ],
      load: async () =>
        new (await import("./counter-requests.ts")).CounterRequests(this.core, this),
    });
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_TIPS_NOTIFICATION,
      oncePerItem(({ GroupTips: tips }: { GroupTips: GroupTipEntry[] }) => {
        for (const { ToGroupId: groupID, MsgBody: body } of tips) {
          const changes = body.GroupCounterInfo as PushedGroupCounters[] | undefined;
          if (changes) this.handleGroupCounterUpdated(groupID, changes);
        }
      }),
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, () => this.sets.clear());
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, () => this.sets.clear());
    this.groups.whenLeft((groupID) => this.sets.delete(groupID));
  }

  setOf(groupID: string): CounterSet {
    return this.sets.get(groupID) ?? this.initGroupCountersCache({ groupID });
  }

  /** Begins anew. The key of a live group comes with the joining. */
  initGroupCountersCache({
    groupID,
    avChatRoomKey,
  }: {
    readonly groupID: string;
    readonly avChatRoomKey?: string;
  }): CounterSet {
    const set = { lastUpdateTime: 0, groupCounterSeq: 0, avChatRoomKey, counters: new Map() };
    this.sets.set(groupID, set);
    return set;
  }

  /** The application hears of every change, also of one that is older than what is known. */
  handleGroupCounterUpdated(groupID: string, changes: readonly PushedGroupCounters[]): void {
    const name = EVENT.GROUP_COUNTER_UPDATED;
    for (const { Type: type, GroupCounterSeq: sequence, GroupCounter: records } of changes) {
      const set = this.sets.get(groupID);
      if (type === DELETED) {
        for (const { Key: key } of records) set?.counters.delete(key);
      } else if (NEW_VALUES.includes(type)) {
        const isNew = set && (!sequence || sequence >= set.groupCounterSeq);
        if (isNew) set.groupCounterSeq = sequence;
        for (const [key, value] of readCounters(records)) {
          if (isNew) set.counters.set(key, value);
          this.core.notificationCenter.emitOuterEvent(name, {
            name,
            data: { groupID, key, value },
          });
        }
      }
    }
  }
}

/** Some services leave out a 0. */
export function readCounters(
  records: readonly GroupCounterRecord[] = [],
): (readonly [key: string, value: number])[] {
  return records.map(({ Key, Value }) => [Key, readNumber(Value) ?? 0]);
}
