/*
 * Keeps a set of attributes for each group in line with the service and tells the application what
 * has changed. A pushed tip goes through handleTips to handleGroupAttributesUpdated, which applies
 * the change at once if it carries values and follows the last known number, and otherwise
 * fetches. Either way the values from before are compared with those after, and an event goes out
 * only if they differ. The requests live in a module that is loaded when needed and is handed this
 * object.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { oncePerItem } from "../../core/events/once-per-item.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";
import type { GroupTipEntry, PushedGroupAttributes } from "../../protocol/index.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { pickValues } from "../plain-records.ts";
import type { AttributeRequests } from "./attribute-requests.ts";
import {
  type AttributeSet,
  type AttributeSetChange,
  changeAttributeSet,
  createAttributeSet,
  valuesOf,
} from "./attribute-set.ts";

/** In groups that belong to a call the attributes say how it goes. */
const CALL_GROUP_TYPES: readonly unknown[] = [TYPES.GRP_ROOM, TYPES.GRP_LIVE];

/** Texts that the members of a group set for all of them. The client keeps them in line with the service. */
export class GroupAttribute {
  /**
   * By group ID. Sets are made on first use and changed in place, so whoever asks through setOf
   * shares the same object until the set is begun anew or dropped.
   */
  private readonly sets = new Map<string, AttributeSet>();

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  start(): void {
    const { helper, notificationCenter } = this.core;
    this.registerOperations();
    // The method is handed over unbound, so the object goes along as the last argument.
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.GROUP_ATTRIBUTE_CACHE_CLEAR,
      this.handleReOnline,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_TIPS_NOTIFICATION,
      oncePerItem(({ GroupTips: tips }: { GroupTips: GroupTipEntry[] }) => this.handleTips(tips)),
    );
    // What one user knew of his groups must not answer for the next one who logs in.
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, () => this.sets.clear());
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, () => this.sets.clear());
    // Without this a later return to the group would go on from old numbers and an old key.
    this.groups.whenLeft((groupID) => this.sets.delete(groupID));
  }

  /**
   * An unknown group gets an empty set without a key, and that set is stored, so callers can
   * change what they receive.
   */
  setOf(groupID: string): AttributeSet {
    return this.sets.get(groupID) ?? this.initGroupAttributesCache({ groupID });
  }

  /** Begins anew. The key of a live group comes with the joining. */
  initGroupAttributesCache({
    groupID,
    avChatRoomKey,
  }: {
    readonly groupID: string;
    readonly avChatRoomKey?: string;
  }): AttributeSet {
    const set = createAttributeSet(avChatRoomKey);
    this.sets.set(groupID, set);
    return set;
  }

  /** Takes in the change that follows the last one, and tells the application. Behind a gap only its number is of use. */
  takeChange(groupID: string, change: AttributeSetChange): void {
    // With 4 as the last number, change 5 is applied. Change 7 only raises serverMainSequence to
    // 7: the attributes and localMainSequence stay, because 6 is not known. A repeated 4 alters
    // nothing, as the higher number is kept.
    const set = this.setOf(groupID);
    if (change.sequence !== set.localMainSequence + 1) {
      set.serverMainSequence = Math.max(set.serverMainSequence, change.sequence);
      return;
    }
    // The copy has to be taken first, since changeAttributeSet alters the map in place.
    const before = valuesOf(set);
    changeAttributeSet(set, change);
    this.emitGroupAttributesUpdated(groupID, before, valuesOf(set));
  }

  /** Somebody has changed attributes, perhaps the user himself. */
  async handleGroupAttributesUpdated(
    groupID: string,
    pushed: PushedGroupAttributes,
  ): Promise<void> {
    const set = this.setOf(groupID);
    // Without records the list is empty, which is enough for clearing: changeAttributeSet then
    // empties the map by the type alone.
    const { GroupAttrSeq: sequence, OpType: type, GroupAttrInfo: records = [] } = pushed;
    // This number is already taken in, so there is nothing to apply or to tell.
    if (sequence === set.localMainSequence) return;

    const hasValues = pushed.PushChangedAttrValFlag === 1;
    // With 4 as the last number, a push of 5 with values is applied directly. A 5 without values,
    // a 7 or an older 3 leads to a fetch.
    if (hasValues && sequence === set.localMainSequence + 1) {
      const attributes = records.map((record) => ({
        key: record.Key,
        value: record.Val,
        sequence: record.SubKeySeq,
      }));
      this.takeChange(groupID, { sequence, type, attributes });
      return;
    }
    await this.refresh(groupID);
  }

  /** Fetches what others have changed, and tells the application. */
  async refresh(groupID: string): Promise<void> {
    const set = this.setOf(groupID);
    const before = valuesOf(set);
    // The set counts as outdated from here on, also when the fetch fails. Such a failure is only
    // logged, because handleTips doesn't wait for the result.
    set.lastUpdateTime = 0;
    try {
      await (await this.loadRequests()).fetch(groupID, set);
      this.emitGroupAttributesUpdated(groupID, before, valuesOf(set));
    } catch (error) {
      // Whoever reads them next asks again.
      this.core.ssoLog.warn("refreshGroupAttributes", `groupID:${groupID} ${String(error)}`);
    }
  }

  private registerOperations(): void {
    const { helper } = this.core;
    const load = () => this.loadRequests();
    helper.registerLateApi({
      apiNames: [
        "getGroupAttributes",
        "initGroupAttributes",
        "setGroupAttributes",
        "deleteGroupAttributes",
      ],
      load,
    });

    const richStatus = {
      getRichStatus: async (options: never) => (await load()).getGroupAttributes(options),
      setRichStatus: async (options: never) => (await load()).setRichStatus(options),
      deleteRichStatus: async (options: never) => (await load()).deleteRichStatus(options),
    };
    helper.registerExperimentalAPI("getRichStatus", richStatus);
    helper.registerExperimentalAPI("setRichStatus", richStatus);
    helper.registerExperimentalAPI("deleteRichStatus", richStatus);
  }

  /**
   * Makes a new object at each call, so whatever must last between requests belongs into the sets
   * here.
   */
  private async loadRequests(): Promise<AttributeRequests> {
    return new (await import("./attribute-requests.ts")).AttributeRequests(this.core, this);
  }

  private handleTips(tips: readonly GroupTipEntry[]): void {
    for (const { ToGroupId: groupID, MsgBody: body } of tips) {
      const change = body.MsgGroupNewInfo?.GroupAttrOption;
      // Not awaited, yet the order holds for changes with values: they are applied before the
      // first await, so 5 and 6 from one push both fit.
      if (change) void this.handleGroupAttributesUpdated(groupID, change);
    }
  }

  /** Changes may have been missed. */
  private handleReOnline(): void {
    // Only the times are reset. The values stay, so that a later refresh can still tell what is
    // different.
    for (const set of this.sets.values()) set.lastUpdateTime = 0;
  }

  private emitGroupAttributesUpdated(
    groupID: string,
    before: ReadonlyMap<string, string>,
    values: ReadonlyMap<string, string>,
  ): void {
    // New keys count as updated, because before has no value for them. From a=1, b=2, c=3 to a=1,
    // b=5, d=4 the updated keys are b and d, and the deleted one is c. A key that was set to the
    // same value again is not listed.
    const updatedKeyList = [...values.keys()].filter((key) => values.get(key) !== before.get(key));
    const deletedKeyList = [...before.keys()].filter((key) => !values.has(key));
    if (updatedKeyList.length + deletedKeyList.length === 0) return;

    const { notificationCenter } = this.core;
    const change = { groupID, updatedKeyList, deletedKeyList };
    // A group that isn't known locally has no type here and gets the ordinary event.
    if (CALL_GROUP_TYPES.includes(this.groups.getLocalGroup(groupID)?.type)) {
      const name = EVENT.RICH_STATUS_CHANGED;
      const data = { ...change, richStatus: pickValues(values) };
      notificationCenter.emitOuterEvent(name, { name, data });
    } else {
      const name = EVENT.GROUP_ATTRIBUTES_UPDATED;
      const data = { ...change, groupAttributes: pickValues(values) };
      notificationCenter.emitOuterEvent(name, { name, data });
    }
  }
}
