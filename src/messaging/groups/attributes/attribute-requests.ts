/*
 * Reads and changes group attributes at the service and brings the local `AttributeSet` of the
 * group in line with the answers. A read is served from the local set while that is fresh, and
 * fetches it again otherwise. A change sends the main sequence known from the server and, once
 * accepted, goes to `groupAttribute.takeChange` with the new sequence. If the service refuses it
 * as outdated, the set is refreshed before the caller gets the error. Rich status takes the same
 * way with an extra flag.
 */
import type { ChatError } from "../../core/errors/chat-error.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import {
  AttributeChange,
  type ChangedGroupAttributesAnswer,
  ErrorCode,
} from "../../protocol/index.ts";
import type { ChatResponse, FailedRequest } from "../../records.ts";
import { pickValues } from "../plain-records.ts";
import { type AttributeSet, changeAttributeSet, valuesOf } from "./attribute-set.ts";
import type { GroupAttribute } from "./group-attributes.ts";

type Attributes = Readonly<Record<string, string>>;

interface SetOptions {
  readonly groupID: string;
  readonly groupAttributes: Attributes;
}

interface KeyOptions {
  readonly groupID: string;
  /** Without keys all attributes are meant. */
  readonly keyList?: readonly string[];
}

const LIFETIME_MS = 30_000;

/** Of two members who change an attribute at once, the service refuses the one who doesn't know of the other. */
const REFUSE_OUTDATED = ["RaceConflict"];

/** Reads and changes the attributes of groups. */
export class AttributeRequests {
  constructor(
    private readonly core: PluginCore,
    private readonly groupAttribute: GroupAttribute,
  ) {}

  async getGroupAttributes({
    groupID,
    keyList,
  }: KeyOptions): Promise<ChatResponse<{ groupAttributes: Attributes }>> {
    const set = this.groupAttribute.setOf(groupID);
    // Either reason is enough. With `lastUpdateTime` at 10,000 the set serves until 39,999 and is
    // fetched at 40,000; with a local sequence of 4 and a server sequence of 5 it is fetched at
    // once, however young it is.
    const isOutdated =
      Date.now() - set.lastUpdateTime >= LIFETIME_MS ||
      set.localMainSequence < set.serverMainSequence;
    if (isOutdated) await this.fetch(groupID, set);
    // `fetch` changes the same `set` object, so the values have to be read after it. `keyList`
    // only narrows the answer; a fetch brings all attributes.
    return { code: 0, data: { groupAttributes: pickValues(valuesOf(set), keyList) } };
  }

  /**
   * Replaces the content of `set` with the service's answer. A failure carries the name
   * `getGroupAttributes`, whoever has called.
   */
  async fetch(groupID: string, set: AttributeSet): Promise<void> {
    // The key also decides the `GroupType` that is sent: 1 when there is one, 0 otherwise.
    const { avChatRoomKey: key } = set;
    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_attr_http_svc.get_group_attr",
        data: { GroupId: groupID, GroupType: key ? 1 : 0, Key: key },
      });
      const attributes = answer.GroupAttrAry?.map(({ seq, ...rest }) => ({
        ...rest,
        sequence: seq,
      }));
      // An answer without attributes counts as an empty list, and one without a main sequence as
      // 0.
      changeAttributeSet(set, {
        sequence: answer.AttrMainSeq ?? 0,
        type: AttributeChange.REPLACED,
        attributes: attributes ?? [],
      });
    } catch (error) {
      throw toChatError("getGroupAttributes", error);
    }
  }

  /** Puts these in the place of all that the group has. */
  async initGroupAttributes({
    groupID,
    groupAttributes,
  }: SetOptions): Promise<ChatResponse<{ groupAttributes: Attributes }>> {
    // Entries have no `seq` here, unlike in `setGroupAttributes`, since no single old value is
    // being updated. The main sequence in `describeChange` still goes along.
    const GroupAttr = Object.entries(groupAttributes).map(([key, value]) => ({ key, value }));
    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.set_group_attr",
        data: { ...this.describeChange(groupID), GroupAttr },
      });
      this.takeValues(groupID, AttributeChange.REPLACED, groupAttributes, answer);
    } catch (error) {
      // `failureOf` returns the error instead of throwing it. The `await` holds the error back
      // until a needed refresh is done.
      throw await this.failureOf("initGroupAttributes", groupID, error);
    }
    return { code: 0, data: { groupAttributes } };
  }

  async setGroupAttributes(
    { groupID, groupAttributes }: SetOptions,
    isRichStatus = false,
  ): Promise<ChatResponse<{ groupAttributes: Attributes }>> {
    const { attributes } = this.groupAttribute.setOf(groupID);
    // Each entry names the sequence under which the attribute is known locally: a key last seen at
    // 7 is sent with 7, a new one with 0.
    const GroupAttr = Object.entries(groupAttributes).map(([key, value]) => ({
      key,
      value,
      seq: attributes.get(key)?.sequence ?? 0,
    }));
    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.modify_group_attr",
        data: { ...this.describeChange(groupID, isRichStatus), GroupAttr },
      });
      this.takeValues(groupID, AttributeChange.SET, groupAttributes, answer);
    } catch (error) {
      throw await this.failureOf("setGroupAttributes", groupID, error);
    }
    // Answers what the caller has set, not all attributes of the group.
    return { code: 0, data: { groupAttributes } };
  }

  /** Answers the keys that were there. */
  async deleteGroupAttributes(
    { groupID, keyList = [] }: KeyOptions,
    isRichStatus = false,
  ): Promise<ChatResponse<{ keyList: string[] }>> {
    const { attributes } = this.groupAttribute.setOf(groupID);
    // Judged by the list that was given, not by the keys that are left after filtering. Otherwise
    // a list of unknown keys would clear the whole group.
    const isForAll = keyList.length === 0;
    // Fixed before the request, because the set may change meanwhile and the keys are needed
    // afterwards. With `a` and `b` in the set, the list `a`, `x` gives only `a`, and an empty list
    // gives both.
    const keys = isForAll ? [...attributes.keys()] : keyList.filter((key) => attributes.has(key));
    const data = this.describeChange(groupID, isRichStatus);
    const GroupAttr = keys.map((key) => ({ key, seq: attributes.get(key)?.sequence ?? 0 }));
    // Taken off its object, so the function has to work without `this`.
    const { buildAndSendPacket } = this.core.common;
    try {
      const { AttrMainSeq: sequence } = isForAll
        ? await buildAndSendPacket({ servcmd: "group_open_http_svc.clear_group_attr", data })
        : await buildAndSendPacket({
            servcmd: "group_open_http_svc.delete_group_attr",
            data: { ...data, GroupAttr },
          });
      // Deleted keys have no sequence of their own in what is read from the answer, so each gets
      // the new main sequence.
      this.groupAttribute.takeChange(groupID, {
        sequence,
        type: isForAll ? AttributeChange.CLEARED : AttributeChange.DELETED,
        attributes: keys.map((key) => ({ key, value: "", sequence })),
      });
    } catch (error) {
      throw await this.failureOf("deleteGroupAttributes", groupID, error);
    }
    return { code: 0, data: { keyList: keys } };
  }

  async setRichStatus({
    groupID,
    richStatus,
  }: {
    readonly groupID: string;
    readonly richStatus: Attributes;
  }): Promise<ChatResponse<{ groupAttributes: Attributes }>> {
    // The `true` reaches the service as `AllowRoomEngineOpt`; everything else is as for ordinary
    // attributes.
    return this.setGroupAttributes({ groupID, groupAttributes: richStatus }, true);
  }

  async deleteRichStatus(options: KeyOptions): Promise<ChatResponse<{ keyList: string[] }>> {
    return this.deleteGroupAttributes(options, true);
  }

  /**
   * Gives the part that all changes share. `AttrMainSeq` is the latest sequence known from the
   * server, which may be ahead of the local content. For ordinary changes `AllowRoomEngineOpt` is
   * `undefined`, never `false`.
   */
  private describeChange(groupID: string, isRichStatus = false) {
    const { serverMainSequence, avChatRoomKey } = this.groupAttribute.setOf(groupID);
    return {
      GroupId: groupID,
      AttrMainSeq: serverMainSequence,
      BytesKey: avChatRoomKey,
      AttrControl: REFUSE_OUTDATED,
      AllowRoomEngineOpt: isRichStatus || undefined,
    };
  }

  /** Whoever didn't know of the latest change knows it before he can try again. */
  private async failureOf(operation: string, groupID: string, error: unknown): Promise<ChatError> {
    const isOutdated = (error as FailedRequest).errorCode === ErrorCode.GROUP_VALUE_CHANGED;
    // Other errors skip the refresh, as they don't show that the local set is behind.
    if (isOutdated) await this.groupAttribute.refresh(groupID);
    return toChatError(operation, error);
  }

  private takeValues(
    groupID: string,
    type: number,
    groupAttributes: Attributes,
    { AttrMainSeq: sequence, GroupAttr: records = [] }: ChangedGroupAttributesAnswer,
  ): void {
    // The answer is read only for keys and sequences, so the values come from what was sent.
    // Sending `a` with "1" and getting `Key` "a" with `seq` 5 stores value "1" at sequence 5. Only
    // keys named in the answer are passed on; without `GroupAttr` that is an empty list.
    const values = new Map(Object.entries(groupAttributes));
    const attributes = records.map(({ Key: key, seq }) => ({
      key,
      value: values.get(key) ?? "",
      sequence: seq,
    }));
    this.groupAttribute.takeChange(groupID, { sequence, type, attributes });
  }
}
