/*
 * Turns messages into the entries of a forwarded bundle, and those entries into wire records and
 * back. An entry starts either from a chat message, through `fromMessage`, or from a received
 * record, through `fromWire`; both build plain fields and pass their elements through
 * `toMergedElements`. `toWire` goes the other way and asks each element for its own wire form. An
 * element may itself be a bundle, in which case the same path runs again one level deeper.
 */
import { isRecord } from "#common";

import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { deepCopyWithMethods } from "../../core/utils/deep-copy.ts";
import type { MergedMessage } from "../../payloads.ts";
import type { RelayItem } from "../../protocol/index.ts";
import type { ChatMessage } from "../chat-message.ts";
import type { MessageElement, WireElement } from "../elements/message-element.ts";
import { messageIDOf } from "../message-addresses.ts";
import { parseServerPushMessageElement } from "../parsing/elements.ts";

/** An element as merged messages hold it: with its content under `payload`. */
type MergedElement = Omit<MessageElement, "content"> & { readonly payload: object };

/** One of several messages that are forwarded as one. */
export class MergerMessageItem implements MergedMessage {
  /**
   * Takes a snapshot: the elements are deep copies, so a later change to the message does not
   * reach the bundle. Exactly one of the two receiver IDs is set for a C2C or group message, and
   * neither for other conversation types.
   */
  static fromMessage(message: ChatMessage): MergerMessageItem {
    const { from, to, conversationType } = message;
    return new MergerMessageItem({
      ID: message.ID,
      from: from ?? "",
      messageSender: from ?? "",
      messageReceiver: to,
      receiverUserID: conversationType === TYPES.CONV_C2C ? to : undefined,
      receiverGroupID: conversationType === TYPES.CONV_GROUP ? to : undefined,
      nick: message.nick,
      avatar: message.avatar,
      time: message.time,
      clientTime: message.clientTime,
      messageRandom: message.random,
      messageSequence: message.sequence,
      clientSequence: message.clientSequence || message.sequence,
      cloudCustomData: message.cloudCustomData,
      messageBody: toMergedElements(message.getElements()),
    });
  }

  /** This client's own items have no `TinyId` but the whole ID. */
  static fromWire(item: RelayItem): MergerMessageItem {
    const { From_Account: from, To_Account, GroupId, TinyId, MsgRandom = 0, MsgSeq = 0 } = item;
    // Set before the ID is built, because the ID contains it. A record with neither client time
    // nor `Id` therefore gets an ID that depends on when it is read.
    const MsgClientTime = item.MsgClientTime ?? ChatCore.timeManager.getServerTimeSeconds();
    // A record from `toWire` has `Id` but no `TinyId`, so its ID is kept as it stands. With a
    // `TinyId`, or with no `Id` at all, the ID is put together from the parts. A `GroupId` decides
    // the receiver: when there is one, `To_Account` is ignored.
    return new MergerMessageItem({
      ID: TinyId || !item.Id ? messageIDOf({ TinyId, MsgClientTime, MsgRandom }) : item.Id,
      from,
      messageSender: from,
      messageReceiver: GroupId ?? To_Account,
      receiverUserID: GroupId ? undefined : To_Account,
      receiverGroupID: GroupId,
      nick: item.From_AccountNick ?? "",
      avatar: item.From_AccountHeadurl ?? "",
      time: item.MsgTimeStamp ?? 0,
      clientTime: MsgClientTime,
      messageRandom: MsgRandom,
      messageSequence: MsgSeq,
      clientSequence: item.ClientSeq ?? MsgSeq,
      cloudCustomData: "",
      messageBody: toMergedElements(
        parseServerPushMessageElement(readRecords<WireElement>(item.MsgBody)),
      ),
    });
  }

  /**
   * `declare` gives only the types. The properties come into being through Object.assign in the
   * constructor, so a field added here must also be filled in both factories.
   */
  declare ID: string;
  declare from: string;
  declare messageSender: string;
  declare messageReceiver?: string;
  declare receiverUserID?: string;
  declare receiverGroupID?: string;
  declare nick: string;
  declare avatar: string;
  declare time: number;
  declare clientTime: number;
  declare messageRandom: number;
  declare messageSequence: number;
  declare clientSequence: number;
  declare cloudCustomData: string;
  declare messageBody: MergedElement[] | null;

  private constructor(fields: MergedMessage) {
    Object.assign(this, fields);
  }

  transformElementsToServerFormat(): WireElement[] | null {
    // These elements have `payload` where others have `content`, and the flag tells their own
    // methods that they belong to a merged message.
    const format = { isMergerMessage: true };
    return this.messageBody?.map((element) => element.transformToServerFormat(format)) ?? null;
  }

  toWire(): RelayItem {
    return {
      ClientSeq: this.clientSequence,
      CloudCustomData: this.cloudCustomData,
      From_Account: this.from,
      From_AccountHeadurl: this.avatar,
      From_AccountNick: this.nick,
      Id: this.ID,
      MsgBody: this.transformElementsToServerFormat() ?? [],
      MsgClientTime: this.clientTime,
      MsgRandom: this.messageRandom,
      Random: this.messageRandom,
      MsgSeq: this.messageSequence,
      MsgTimeStamp: this.time,
      SenderId: this.from,
    };
  }
}

/** Reads a list of items that came from somebody else's client. */
export function readRelayItems(list: unknown): MergerMessageItem[] {
  return readRecords<RelayItem>(list).map((item) => MergerMessageItem.fromWire(item));
}

/** Elements of unknown type are left out. */
function toMergedElements(
  elements: readonly (MessageElement | null)[] | null | undefined,
): MergedElement[] | null {
  // No elements at all stays null, which is kept apart from an empty list until `toWire` writes
  // both as [].
  if (!elements) return null;

  return elements
    .filter((element) => element !== null)
    .map((element) => {
      // Here `content` is the property's descriptor, not its value, so it can be handed on under
      // the name `payload` as it is. It has to be an own property of the copy: an undefined
      // descriptor makes Object.create throw.
      const { content, ...copy } = Object.getOwnPropertyDescriptors(deepCopyWithMethods(element));
      // With the element's own prototype the new object keeps its methods and getters, such as
      // `transformToServerFormat`, which a plain object spread would lose.
      return Object.create(Object.getPrototypeOf(element) as object, {
        ...copy,
        payload: content,
      }) as MergedElement;
    });
}

function readRecords<Item>(list: unknown): Item[] {
  // Anything but an array counts as an empty list, and entries that are no records are dropped, so
  // the callers can read fields without checking each entry.
  return Array.isArray(list) ? (list.filter(isRecord) as Item[]) : [];
}
