/*
 * Describes, in types alone, the client calls that mark group members and that read or change the
 * attributes and counters of a group. Each call names its group by ID and resolves to a
 * ChatResponse around the data concerned.
 */
import type { ChatResponse } from "#messaging";

type Answer<Data> = Promise<ChatResponse<Data>>;
interface GroupKeys {
  readonly groupID: string;
  readonly keyList: readonly string[];
}

type Attributes = Readonly<Record<string, string>>;
type AttributeChange = (options: {
  readonly groupID: string;
  readonly groupAttributes: Attributes;
}) => Answer<{ groupAttributes: Attributes }>;

/**
 * Attributes hold text, counters hold numbers.
 */
type Counters = Readonly<Record<string, number>>;
/**
 * Takes one key and one value, while setGroupCounters takes several counters at once; both answer
 * with counters by key.
 */
type CounterStep = (options: {
  readonly groupID: string;
  readonly key: string;
  readonly value: number;
}) => Answer<{ counters: Counters }>;

/** What the client offers once it knows what is set and counted in groups, and live groups. */
export interface GroupDetailOperations {
  markGroupMemberList(options: {
    readonly groupID: string;
    readonly userIDList: readonly string[];
    readonly markType: number;
    readonly enableMark: boolean;
  }): Answer<object>;

  initGroupAttributes: AttributeChange;
  setGroupAttributes: AttributeChange;
  deleteGroupAttributes(options: GroupKeys): Answer<{ keyList: string[] }>;
  getGroupAttributes(options: GroupKeys): Answer<{ groupAttributes: Attributes }>;

  setGroupCounters(options: {
    readonly groupID: string;
    readonly counters: Counters;
  }): Answer<{ counters: Counters }>;
  increaseGroupCounter: CounterStep;
  decreaseGroupCounter: CounterStep;
  /**
   * Here keyList may be left out, unlike in getGroupAttributes.
   */
  getGroupCounters(
    options: Pick<GroupKeys, "groupID"> & Partial<GroupKeys>,
  ): Answer<{ counters: Counters }>;
}
