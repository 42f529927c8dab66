/*
 * Lets members replace, set, delete, clear and read the texts that a group keeps under keys, with
 * sequence numbers that catch outdated writes. The four writing commands share one path: it checks
 * entry and muting, compares what the client knows with what is stored, writes the rows and tells
 * the group. A successful change takes the group's next number, and the rows it writes carry that
 * number too. Clients send these numbers back with later changes, which is how a missed change
 * gets noticed.
 */
import {
  AttributeChange,
  ErrorCode,
  GroupTipOperation,
  type ChangedGroupAttributesAnswer,
  type GroupAttributesAnswer,
  type PushedGroupAttributes,
  type SetGroupAttributesRequest,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
  type Check,
} from "../../requests/request-checks.ts";
import type { GroupNews } from "./group-news.ts";
import { refuseMuted } from "./group-rights.ts";
import type { Groups } from "./groups.ts";

/** All members load all attributes of a group, and hear of every change. */
const MAX_ATTRIBUTES = 50;
const MAX_VALUE_LENGTH = 4096;

interface Attribute {
  readonly key: string;
  readonly value: string;
  /** Of its last change. As it comes from a client: of the change that this client knows. */
  readonly seq?: number;
}

type Change = Pick<SetGroupAttributesRequest, "GroupId" | "AttrMainSeq">;
type ChangeType = (typeof AttributeChange)[keyof typeof AttributeChange];

/**
 * The length counts UTF-16 units, so most emoji take two of the 4096.
 */
const isValue: Check<string> = (value): value is string =>
  isText(value) && value.length <= MAX_VALUE_LENGTH;
const isSequence = isOptional(isWholeNumber);

const CHANGE_FIELDS = { GroupId: isId, AttrMainSeq: isWholeNumber };
const SET_FIELDS = {
  ...CHANGE_FIELDS,
  GroupAttr: isListOf<SetGroupAttributesRequest["GroupAttr"][0]>(
    isRecordOf({ key: isId, value: isValue, seq: isSequence }),
    MAX_ATTRIBUTES,
  ),
};
const DELETE_FIELDS = {
  ...CHANGE_FIELDS,
  GroupAttr: isListOf<{ key: string; seq?: number }>(
    isRecordOf({ key: isId, seq: isSequence }),
    MAX_ATTRIBUTES,
  ),
};

/** Keeps the attributes of groups: texts that any member sets for all of them, such as the state of a call. */
export class GroupAttributes implements Topic {
  readonly commands = [
    command("group_open_http_svc.set_group_attr", SET_FIELDS, (request, call) =>
      this.change(AttributeChange.REPLACED, request, request.GroupAttr, call),
    ),
    command("group_open_http_svc.modify_group_attr", SET_FIELDS, (request, call) =>
      this.change(AttributeChange.SET, request, request.GroupAttr, call),
    ),
    command("group_open_http_svc.delete_group_attr", DELETE_FIELDS, (request, call) => {
      // A deletion brings no value, but change expects one for each key, so members are sent an
      // empty Val.
      const attributes = request.GroupAttr.map((attribute) => ({ ...attribute, value: "" }));
      return this.change(AttributeChange.DELETED, request, attributes, call);
    }),
    command("group_open_http_svc.clear_group_attr", CHANGE_FIELDS, (request, call) =>
      this.change(AttributeChange.CLEARED, request, [], call),
    ),
    command(
      "group_open_attr_http_svc.get_group_attr",
      { GroupId: isId },
      ({ GroupId }, { userId }) => this.list(GroupId, userId),
    ),
  ];

  private readonly read: Statement<Required<Attribute>>;
  private readonly readAll: Statement<Required<Attribute>>;
  private readonly write: Statement;
  private readonly delete: Statement;
  private readonly clear: Statement;
  /**
   * Kept apart from the attributes so that it outlives them: after a clear the numbers go on
   * rising, and a client that knows an old one is still recognised.
   */
  private readonly readSequence: Statement<{ sequence: number }>;
  private readonly writeSequence: Statement;

  constructor(
    database: Database,
    private readonly groups: Groups,
    private readonly news: GroupNews,
  ) {
    const select = "SELECT key, value, sequence AS seq FROM group_attributes WHERE group_id = ?";
    // Extends the text above, which must therefore end in its WHERE clause.
    this.read = database.prepare(`${select} AND key = ?`);
    this.readAll = database.prepare(select);
    this.write = database.prepare(
      "INSERT OR REPLACE INTO group_attributes (group_id, key, value, sequence) VALUES (?, ?, ?, ?)",
    );
    this.delete = database.prepare("DELETE FROM group_attributes WHERE group_id = ? AND key = ?");
    this.clear = database.prepare("DELETE FROM group_attributes WHERE group_id = ?");
    this.readSequence = database.prepare(
      "SELECT sequence FROM group_attribute_sequences WHERE group_id = ?",
    );
    this.writeSequence = database.prepare(
      "INSERT OR REPLACE INTO group_attribute_sequences (group_id, sequence) VALUES (?, ?)",
    );
  }

  private change(
    type: ChangeType,
    { GroupId: groupId, AttrMainSeq: knownSequence }: Change,
    attributes: readonly Attribute[],
    call: Call,
  ): ChangedGroupAttributesAnswer {
    const { group, member } = this.groups.enter(groupId, call.userId);
    refuseMuted(group, member);
    const latest = this.sequenceOf(groupId);
    // One number for the whole request, however many keys it touches. A group without a stored
    // number counts from 0, so its first change is 1.
    const sequence = latest + 1;
    if (type === AttributeChange.REPLACED || type === AttributeChange.CLEARED) {
      // These two also remove keys that the client may not know of, so the group's number decides:
      // knowing 5 while 7 is the latest is refused. Setting and deleting don't look at AttrMainSeq
      // and compare key by key, so changes to different keys don't hinder each other.
      refuseOutdated(knownSequence, latest);
      this.clear.run(groupId);
    }
    for (const { key, value, seq } of attributes) {
      // After the clear above no old row is found and the latest falls back to 0, so a replacement
      // isn't refused for its old keys. A key set twice in one request meets the row just written:
      // with 7 as the latest, the first entry stores 8, a second one that knows 6 is refused, and
      // one without seq overwrites the first.
      refuseOutdated(seq, this.read.get(groupId, key)?.seq);
      if (type === AttributeChange.DELETED) this.delete.run(groupId, key);
      else this.write.run(groupId, key, value, sequence);
    }
    // Counted after writing, when known and new keys are sorted out: 48 stored and 3 set, one of
    // them known, make 50 and pass. As the refusal comes after the writes, the command has to run
    // within a change that is undone when it throws.
    if (this.readAll.all(groupId).length > MAX_ATTRIBUTES) {
      throw new Refusal(ErrorCode.TOO_MANY_GROUP_VALUES);
    }
    this.writeSequence.run(groupId, sequence);

    const GroupAttrOption: PushedGroupAttributes = {
      GroupAttrSeq: sequence,
      OpType: type,
      PushChangedAttrValFlag: 1,
      GroupAttrInfo: attributes.map(({ key: Key, value: Val }) => ({
        Key,
        Val,
        SubKeySeq: sequence,
      })),
      BytesChangedKeys: attributes.map(({ key }) => key),
    };
    const OpType = GroupTipOperation.GRP_TIP_GRP_PROFILE_UPDATED;
    this.news.tellOnline(group, { OpType, MsgGroupNewInfo: { GroupAttrOption } }, call);
    // The caller gets the same number as the other members and can send it as the known one with
    // the next change. Deleted keys are listed too, while a clear lists none.
    return {
      AttrMainSeq: sequence,
      GroupAttr: attributes.map(({ key: Key }) => ({ Key, seq: sequence })),
    };
  }

  private list(groupId: string, userId: string): GroupAttributesAnswer {
    // Called for its check alone. Muted members may still read, since refuseMuted is asked only
    // for changes.
    this.groups.enter(groupId, userId);
    return { AttrMainSeq: this.sequenceOf(groupId), GroupAttrAry: this.readAll.all(groupId) };
  }

  private sequenceOf(groupId: string): number {
    return this.readSequence.get(groupId)?.sequence ?? 0;
  }
}

/** Of two who change a value at once, the second hears of the first. Who has never read it may write all the same. */
function refuseOutdated(known: number | undefined, latest = 0): void {
  // Both undefined and 0 count as never read and pass. An equal number passes as well: 7 known
  // with 7 as the latest is up to date.
  if (known && known < latest) throw new Refusal(ErrorCode.GROUP_VALUE_CHANGED);
}
