/*
 * Lets members read and change whole numbers that a group shares under keys. A change reads the
 * stored counters once, works out the new values in a map, writes them and tells the group the
 * results. No number known to the client is compared, so raises by several members add up in the
 * order in which they are handled.
 */
import {
  ErrorCode,
  GroupTipOperation,
  type GroupCounterRecord,
  type GroupCountersAnswer,
  type UpdateGroupCountersAnswer,
  type UpdateGroupCountersRequest,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { GroupNews } from "./group-news.ts";
import { refuseMuted } from "./group-rights.ts";
import type { Groups } from "./groups.ts";

const MAX_COUNTERS = 50;

type StoredCounter = GroupCounterRecord & { readonly sequence: number };

/** Keeps the counters of groups: numbers that any member sets, raises and lowers for all of them. */
export class GroupCounters implements Topic {
  readonly commands = [
    command("group_open_http_svc.get_group_counter", { GroupId: isId }, ({ GroupId }, { userId }) =>
      this.list(GroupId, userId),
    ),
    command(
      "group_open_http_svc.update_group_counter",
      {
        GroupId: isId,
        GroupCounter: isListOf<GroupCounterRecord>(
          isRecordOf({ Key: isId, Value: isWholeNumber }),
          MAX_COUNTERS,
        ),
        Mode: isOneOf("Set", "Increase", "Decrease"),
      },
      (request, call) => this.change(request, call),
    ),
  ];

  private readonly readAll: Statement<StoredCounter>;
  private readonly write: Statement;

  constructor(
    database: Database,
    private readonly groups: Groups,
    private readonly news: GroupNews,
  ) {
    this.readAll = database.prepare(
      "SELECT key AS Key, value AS Value, sequence FROM group_counters WHERE group_id = ?",
    );
    this.write = database.prepare(
      "INSERT OR REPLACE INTO group_counters (group_id, key, value, sequence) VALUES (?, ?, ?, ?)",
    );
  }

  private change(
    { GroupId: groupId, GroupCounter: changes, Mode: mode }: UpdateGroupCountersRequest,
    call: Call,
  ): UpdateGroupCountersAnswer {
    const { group, member } = this.groups.enter(groupId, call.userId);
    refuseMuted(group, member);
    const stored = this.readAll.all(groupId);
    // The number has no table of its own but comes from the highest row. Rows at 3 and 5 make this
    // change 6, and the counters written now carry 6 while the others keep theirs.
    const sequence = latestOf(stored) + 1;
    const values = new Map(stored.map(({ Key, Value }) => [Key, Value]));
    for (const { Key, Value } of changes) {
      // Reads from the map and not from the rows, so a key named twice builds on itself: from 10,
      // raising by 2 and then by 3 gives 15. An unknown key starts from 0, so lowering it by 5
      // gives -5.
      const value = calculate(mode, values.get(Key) ?? 0, Value);
      // Beyond 2^53 - 1 a number can no longer hold each whole value exactly, and raising by 1
      // could leave a counter where it was.
      if (!Number.isSafeInteger(value)) throw new Refusal(ErrorCode.BAD_REQUEST);

      values.set(Key, value);
      this.write.run(groupId, Key, value, sequence);
    }
    // The map holds stored and new keys together, so 49 stored counters and 2 new ones are
    // refused, while changes to known keys add nothing to the count.
    if (values.size > MAX_COUNTERS) throw new Refusal(ErrorCode.TOO_MANY_GROUP_VALUES);

    // Built after the loop, so a key named twice is listed twice with its final value. Results go
    // out instead of differences, so a receiver needn't know the value before.
    const GroupCounter = changes.map(({ Key }) => ({ Key, Value: values.get(Key)! }));
    const news = { Type: 0, GroupCounterSeq: sequence, GroupCounter };
    const OpType = GroupTipOperation.GRP_TIP_GRP_PROFILE_UPDATED;
    this.news.tellOnline(group, { OpType, GroupCounterInfo: [news] }, call);
    return { GroupCounter };
  }

  private list(groupId: string, userId: string): GroupCountersAnswer {
    this.groups.enter(groupId, userId);
    const stored = this.readAll.all(groupId);
    return {
      GroupCounter: stored.map(({ Key, Value }) => ({ Key, Value })),
      GroupCounterSeq: latestOf(stored),
    };
  }
}

function latestOf(counters: readonly StoredCounter[]): number {
  // The 0 covers a group without counters, where Math.max without arguments would give -Infinity.
  // Its first change is therefore number 1.
  return Math.max(0, ...counters.map(({ sequence }) => sequence));
}

function calculate(mode: UpdateGroupCountersRequest["Mode"], value: number, change: number) {
  if (mode === "Set") return change;
  return mode === "Increase" ? value + change : value - change;
}
