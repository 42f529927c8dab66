import { AttributeChange } from "../../protocol/index.ts";

/** What the client knows of a group's attributes. The service counts their changes, and each has the number of its last. */
export interface AttributeSet {
  /** When all of them were right, in milliseconds. */
  lastUpdateTime: number;
  /** The last change that is taken in. */
  localMainSequence: number;
  /** The last change that the client has heard of. */
  serverMainSequence: number;
  /** What opens the attributes of a live group. */
  readonly avChatRoomKey?: string;
  readonly attributes: Map<string, { readonly value: string; readonly sequence: number }>;
}

export interface AttributeSetChange {
  readonly sequence: number;
  /** One of `AttributeChange`. */
  readonly type: number;
  readonly attributes: readonly {
    readonly key: string;
    readonly value: string;
    readonly sequence: number;
  }[];
}

export function createAttributeSet(avChatRoomKey?: string): AttributeSet {
  return {
    lastUpdateTime: 0,
    localMainSequence: 0,
    serverMainSequence: 0,
    avChatRoomKey,
    attributes: new Map(),
  };
}

export function changeAttributeSet(
  set: AttributeSet,
  { sequence, type, attributes }: AttributeSetChange,
): void {
  set.lastUpdateTime = Date.now();
  set.localMainSequence = sequence;
  set.serverMainSequence = sequence;
  const { REPLACED, SET, CLEARED } = AttributeChange;
  if (type === REPLACED || type === CLEARED) set.attributes.clear();
  for (const { key, ...attribute } of attributes) {
    if (type === REPLACED || type === SET) set.attributes.set(key, attribute);
    else set.attributes.delete(key);
  }
}

export function valuesOf({ attributes }: AttributeSet): Map<string, string> {
  return new Map(Array.from(attributes, ([key, { value }]) => [key, value]));
}
