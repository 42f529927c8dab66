import { randomBytes } from "node:crypto";
import {
  type AnswerStatus,
  ErrorCode,
  type PollAnswer,
  type PolledItem,
} from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";

/** What newcomers can still read, and whoever was away for a moment. */
const MAX_KEPT_ITEMS = 300;

/** Well before clients give up a request. */
const MAX_HOLD_MS = 10_000;
/** What comes together is fetched together: the more listeners there are, the longer it takes to answer them all. */
const GATHERING_MS_PER_LISTENER = 0.1;
const MAX_GATHERING_MS = 500;
/** Whoever has not asked for so long has left: closed pages say no farewell. */
const MAX_SILENCE_MS = 60_000;

const KEY_BYTES = 18;
const RUN_BYTES = 6;

/** Somebody who looks in. */
export interface Visitor {
  readonly userId: string;
  /** Opens the messages to this user alone. */
  readonly key: string;
  /** Seconds. */
  readonly joinedAt: number;
  readonly marks: Set<number>;
}

interface Listener extends Visitor {
  lastAskedAt: number;
  /** Answers the request that is held. */
  answer?: () => void;
}

interface LiveRoom {
  readonly listeners: Map<string, Listener>;
  /** The newest ones, numbered without gaps. */
  readonly items: PolledItem[];
  nextSequence: number;
  isGathering: boolean;
  /** The end of an answer by the number with which it begins. Most listeners ask for the same. */
  readonly writtenPages: Map<number, string>;
}

/** An item without its number. */
export type NewItem = PolledItem extends infer Item
  ? Item extends PolledItem
    ? Omit<Item, "MsgSeq">
    : never
  : never;

/**
 * Who looks into which live group at the moment, and what was said there last. Nothing of it is stored: clients ask for
 * what is new, and are answered when there is something.
 */
export class LiveRooms {
  private readonly rooms = new Map<string, LiveRoom>();
  private readonly groupsByKey = new Map<string, string>();
  /** Stands in the keys, to tell those that were given out before the service was started anew. */
  private readonly run = randomBytes(RUN_BYTES).toString("base64url");

  /** Answers whether the user was not there before. */
  enter(groupId: string, userId: string): { visitor: Visitor; isNew: boolean } {
    const room = this.roomOf(groupId);
    const known = room.listeners.get(userId);
    if (known) return { visitor: known, isNew: false };

    const now = Date.now();
    const key = [this.run, randomBytes(KEY_BYTES).toString("base64url"), groupId].join(".");
    const joinedAt = Math.floor(now / 1000);
    const visitor = { userId, key, joinedAt, marks: new Set<number>(), lastAskedAt: now };
    room.listeners.set(userId, visitor);
    this.groupsByKey.set(key, groupId);
    return { visitor, isNew: true };
  }

  /** Answers whether the user was there. */
  leave(groupId: string, userId: string): boolean {
    const room = this.rooms.get(groupId);
    const listener = room?.listeners.get(userId);
    if (!room || !listener) return false;

    room.listeners.delete(userId);
    this.groupsByKey.delete(listener.key);
    listener.answer?.();
    if (room.listeners.size === 0) this.rooms.delete(groupId);
    return true;
  }

  visitorOf(groupId: string, userId: string): Visitor | undefined {
    return this.rooms.get(groupId)?.listeners.get(userId);
  }

  visitorsOf(groupId: string): Visitor[] {
    return [...(this.rooms.get(groupId)?.listeners.values() ?? [])];
  }

  groupsOf(userId: string): string[] {
    return [...this.rooms.keys()].filter((groupId) => this.visitorOf(groupId, userId));
  }

  /** Those who have gone without a word. */
  silentVisitors(): { groupId: string; userId: string }[] {
    const latest = Date.now() - MAX_SILENCE_MS;
    return [...this.rooms].flatMap(([groupId, { listeners }]) =>
      [...listeners.values()]
        .filter(({ answer, lastAskedAt }) => !answer && lastAskedAt < latest)
        .map(({ userId }) => ({ groupId, userId })),
    );
  }

  itemsOf(groupId: string): readonly PolledItem[] {
    return this.rooms.get(groupId)?.items ?? [];
  }

  nextSequenceOf(groupId: string): number {
    return this.rooms.get(groupId)?.nextSequence ?? 1;
  }

  /** Hands something to everybody who is there. Answers its number. */
  add(groupId: string, item: NewItem): number {
    const room = this.roomOf(groupId);
    const sequence = room.nextSequence++;
    room.items.push({ ...item, MsgSeq: sequence } as PolledItem);
    if (room.items.length > MAX_KEPT_ITEMS) room.items.shift();
    room.writtenPages.clear();
    if (!room.isGathering) {
      room.isGathering = true;
      const gatheringMs = room.listeners.size * GATHERING_MS_PER_LISTENER;
      setTimeout(
        () => {
          room.isGathering = false;
          for (const { answer } of [...room.listeners.values()]) answer?.();
        },
        Math.min(gatheringMs, MAX_GATHERING_MS),
      ).unref();
    }
    return sequence;
  }

  /** Newcomers don't get it any more. */
  remove(groupId: string, item: PolledItem): void {
    const items = this.rooms.get(groupId)?.items ?? [];
    const index = items.indexOf(item);
    if (index !== -1) items.splice(index, 1);
    this.rooms.get(groupId)?.writtenPages.clear();
  }

  /** The group of a key that was given out before the service was started anew. */
  groupOfEarlierKey(key: string): string | undefined {
    const [run, , ...groupId] = key.split(".");
    return run === this.run ? undefined : groupId.join(".");
  }

  /** Refuses keys of others and of those who have left. */
  findByKey(key: string, userId: string): string {
    const groupId = this.groupsByKey.get(key);
    if (groupId === undefined || this.visitorOf(groupId, userId)?.key !== key) {
      throw new Refusal(ErrorCode.UNKNOWN_GROUP);
    }
    return groupId;
  }

  /** Calls back with all from a number on: at once, when there is something, or without anything after a while. */
  poll(key: string, start: number, userId: string, answer: (pageText: string) => void): void {
    const room = this.rooms.get(this.findByKey(key, userId))!;
    const listener = room.listeners.get(userId)!;
    listener.lastAskedAt = Date.now();
    // A new request takes the place of one whose answer got lost.
    listener.answer?.();

    const deliver = () => {
      clearTimeout(timer);
      if (listener.answer === deliver) listener.answer = undefined;
      answer(`{"Key":${JSON.stringify(key)},${writePage(room, start)}`);
    };
    const timer = setTimeout(deliver, MAX_HOLD_MS).unref();
    if (room.nextSequence > start) deliver();
    else listener.answer = deliver;
  }

  private roomOf(groupId: string): LiveRoom {
    const known = this.rooms.get(groupId);
    if (known) return known;

    const room = {
      listeners: new Map(),
      items: [],
      // Clients pass over numbers that they have seen, perhaps before the service was started anew.
      nextSequence: Date.now(),
      isGathering: false,
      writtenPages: new Map(),
    };
    this.rooms.set(groupId, room);
    return room;
  }
}

/** All of an answer behind the listener's key. */
function writePage(room: LiveRoom, start: number): string {
  const known = room.writtenPages.get(start);
  if (known) return known;

  const items = room.items.filter(({ MsgSeq }) => MsgSeq >= start);
  const page: Omit<PollAnswer, "Key"> & AnswerStatus = {
    ErrorCode: ErrorCode.OK,
    NextSeq: room.nextSequence,
    ...(items.length > 0 && { RspMsgList: items }),
  };
  const text = JSON.stringify(page).slice(1);
  room.writtenPages.set(start, text);
  return text;
}
