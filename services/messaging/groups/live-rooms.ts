import { randomBytes } from "node:crypto";
import { maxBy } from "es-toolkit";
import {
  type AnswerStatus,
  ErrorCode,
  type PollAnswer,
  PolledEvent,
  type PolledItem,
} from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";
import type { Caller } from "../call.ts";
import { MAX_SILENCE_MS } from "../silence.ts";
import { setTimeout } from "../../unattended.ts";

/** What newcomers can still read, and whoever was away for a moment. */
const MAX_KEPT_ITEMS = 300;
const MAX_ROOM_LENGTH = 1024 * 1024;
/** Of all rooms together, which takes up to 100 MB. */
const MAX_LENGTH = 50 * 1024 * 1024;
/** What a kept item takes beside its text. */
const ITEM_LENGTH = 200;

/** Well before clients give up a request. */
const MAX_HOLD_MS = 10_000;
/** After each round of answers the listeners ask again, and what comes meanwhile is gathered. */
const PAUSE_MS_PER_LISTENER = 0.015;
const MAX_PAUSE_MS = 500;
const LATE_CHECK_INTERVAL_MS = 2;
/** A page may lose the answer to a request and ask again, or ask twice. */
const MAX_HELD_REQUESTS = 5;
/** So many devices that fell silent may come back with their keys. */
const MAX_SILENT_KEYS = 10_000;

const KEY_BYTES = 18;
const RUN_BYTES = 6;

/** Somebody who looks in, until the last of his devices has left. */
export interface Visitor {
  readonly userId: string;
  /** Seconds. */
  readonly joinedAt: number;
  readonly marks: Set<number>;
}

interface Listener extends Visitor {
  /** By the numbers of their log-ins. */
  readonly devices: Map<number, Device>;
}

export interface DeviceInRoom extends Caller {
  readonly groupId: string;
}

interface Device {
  /** Opens the messages to this device alone. */
  readonly key: string;
  lastAskedAt: number;
  /** Each answers a request that is held. */
  readonly answers: Set<() => void>;
}

/** As it travels, which takes least memory. */
interface KeptItem {
  readonly sequence: number;
  readonly text: string;
  /** The same for a message that is sent again. */
  readonly identity: string;
}

interface LiveRoom {
  readonly listeners: Map<string, Listener>;
  /** The newest ones. */
  readonly items: KeptItem[];
  /** Of all items. */
  length: number;
  nextSequence: number;
  /** When all were answered last, by a clock that nobody sets. */
  answeredAt: number;
  isGathering: boolean;
}

/** The end of an answer. Most listeners ask for the same. */
interface WrittenPage {
  readonly room: LiveRoom;
  readonly start: number;
  readonly bytes: Buffer;
}

/** Takes the body of an answer: its start is the listener's own. */
export type AnswerPoll = (start: string, end: Buffer) => void;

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
  /** The keys of devices that have gone without a word, and whose they are. */
  private readonly silentKeys = new Map<string, string>();
  /** Of all rooms. */
  private length = 0;
  private lastPage: WrittenPage | undefined;
  private lastFirstSequence = 0;
  /** Stands in the keys, to tell those that were given out before the service was started anew. */
  private readonly run = randomBytes(RUN_BYTES).toString("base64url");

  constructor(private readonly maxLength = MAX_LENGTH) {}

  /** Lets in one of the user's devices. Answers its key, and whether the user was not there before. */
  enter(groupId: string, { userId, instanceId }: Caller): { key: string; isNew: boolean } {
    const { listeners } = this.open(groupId);
    const isNew = !listeners.has(userId);
    if (isNew) {
      const joinedAt = Math.floor(Date.now() / 1000);
      listeners.set(userId, { userId, joinedAt, marks: new Set(), devices: new Map() });
    }

    const { devices } = listeners.get(userId)!;
    const known = devices.get(instanceId);
    if (known) return { key: known.key, isNew };

    const key = [this.run, randomBytes(KEY_BYTES).toString("base64url"), groupId].join(".");
    devices.set(instanceId, { key, lastAskedAt: Date.now(), answers: new Set() });
    this.groupsByKey.set(key, groupId);
    return { key, isNew };
  }

  /** Answers whether the user has left, who is there as long as one of his devices listens. */
  leave(groupId: string, { userId, instanceId }: Caller): boolean {
    const room = this.rooms.get(groupId);
    const listener = room?.listeners.get(userId);
    const device = listener?.devices.get(instanceId);
    if (!room || !listener || !device) return false;

    listener.devices.delete(instanceId);
    this.groupsByKey.delete(device.key);
    answerAll(device);
    if (listener.devices.size > 0) return false;

    room.listeners.delete(userId);
    if (room.listeners.size === 0) {
      this.removeOldest(room, room.items.length);
      this.rooms.delete(groupId);
    }
    return true;
  }

  /** The same for a device that may come back with its key: closed pages say no farewell, and sleeping ones neither. */
  leaveSilently(device: DeviceInRoom): boolean {
    const key = this.deviceOf(device.groupId, device)?.key;
    if (key) this.silentKeys.set(key, device.userId);
    const [oldest] = this.silentKeys.keys();
    if (this.silentKeys.size > MAX_SILENT_KEYS) this.silentKeys.delete(oldest);
    return this.leave(device.groupId, device);
  }

  /** Ends the visit on all devices. Answers whether the user was there. */
  sendAway(groupId: string, userId: string): boolean {
    const devices = this.devicesOf(groupId, userId);
    for (const device of devices) this.leave(groupId, device);
    return devices.length > 0;
  }

  devicesOf(groupId: string, userId: string): DeviceInRoom[] {
    const instanceIds = this.rooms.get(groupId)?.listeners.get(userId)?.devices.keys() ?? [];
    return [...instanceIds].map((instanceId) => ({ groupId, userId, instanceId }));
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

  /** The devices that have asked for nothing for long. */
  silentDevices(): DeviceInRoom[] {
    const latest = Date.now() - MAX_SILENCE_MS;
    return [...this.rooms].flatMap(([groupId, { listeners }]) =>
      [...listeners.values()].flatMap(({ userId, devices }) =>
        [...devices]
          .filter(([, { answers, lastAskedAt }]) => answers.size === 0 && lastAskedAt < latest)
          .map(([instanceId]) => ({ groupId, userId, instanceId })),
      ),
    );
  }

  /** The newest items with numbers below the given one. */
  itemsBefore(groupId: string, end: number, count: number): PolledItem[] {
    const items = this.rooms.get(groupId)?.items ?? [];
    const earlier = items.filter(({ sequence }) => sequence < end);
    return earlier.slice(-count).map(({ text }) => JSON.parse(text) as PolledItem);
  }

  find(groupId: string, sequence: number): PolledItem | undefined {
    const [item] = this.itemsBefore(groupId, sequence + 1, 1);
    return item?.MsgSeq === sequence ? item : undefined;
  }

  nextSequenceOf(groupId: string): number {
    return this.rooms.get(groupId)?.nextSequence ?? 1;
  }

  /** Hands something to everybody who is there. Answers its number; a message that is sent again keeps its first. */
  add(groupId: string, item: NewItem): number {
    const room = this.rooms.get(groupId);
    // Nobody listens, and whoever comes later finds what was said while somebody did.
    if (!room) return this.firstSequence();

    const identity = identityOf(item);
    const known = identity && room.items.find((kept) => kept.identity === identity);
    if (known) return known.sequence;

    const sequence = room.nextSequence++;
    this.keep(room, { sequence, text: JSON.stringify({ ...item, MsgSeq: sequence }), identity });
    this.planAnswers(room);
    return sequence;
  }

  /** Newcomers don't get it any more. */
  remove(groupId: string, sequence: number): void {
    const room = this.rooms.get(groupId);
    const index = room?.items.findIndex((item) => item.sequence === sequence) ?? -1;
    if (room && index !== -1) this.removeItems(room, index, 1);
  }

  /** The group of a device that has fallen silent, or whose key was given out before the service was started anew. */
  groupToReturnTo(key: string, userId: string): string | undefined {
    const [run, , ...groupId] = key.split(".");
    const mayReturn = run !== this.run || this.silentKeys.get(key) === userId;
    return mayReturn ? groupId.join(".") : undefined;
  }

  /** Refuses keys of others and of those who have left. */
  findByKey(key: string, caller: Caller): string {
    const groupId = this.groupsByKey.get(key);
    if (groupId === undefined || this.deviceOf(groupId, caller)?.key !== key) {
      throw new Refusal(ErrorCode.UNKNOWN_GROUP);
    }
    return groupId;
  }

  /**
   * Calls back with all from a number on as soon as there is something, or without anything after a while. Whoever asks
   * while more is gathered gets that too, instead of asking again for each message.
   */
  poll(key: string, start: number, caller: Caller, answer: AnswerPoll): void {
    const groupId = this.findByKey(key, caller);
    const room = this.rooms.get(groupId)!;
    const device = this.deviceOf(groupId, caller)!;
    device.lastAskedAt = Date.now();

    const deliver = () => {
      clearTimeout(timer);
      device.answers.delete(deliver);
      answer(`{"Key":${JSON.stringify(key)},`, this.writePage(room, start));
    };
    const timer = setTimeout(deliver, MAX_HOLD_MS).unref();
    if (room.nextSequence > start && !room.isGathering) deliver();
    else device.answers.add(deliver);

    const [oldest] = device.answers;
    if (device.answers.size > MAX_HELD_REQUESTS) oldest();
  }

  private deviceOf(groupId: string, { userId, instanceId }: Caller): Device | undefined {
    return this.rooms.get(groupId)?.listeners.get(userId)?.devices.get(instanceId);
  }

  private open(groupId: string): LiveRoom {
    const known = this.rooms.get(groupId);
    if (known) return known;

    const nextSequence = this.firstSequence();
    const room = {
      listeners: new Map(),
      items: [],
      length: 0,
      nextSequence,
      answeredAt: 0,
      isGathering: false,
    };
    this.rooms.set(groupId, room);
    return room;
  }

  /** Soon answers all who wait: after a quiet time at once, else after a pause. */
  private planAnswers(room: LiveRoom): void {
    if (room.isGathering) return;

    room.isGathering = true;
    const pauseMs = Math.min(room.listeners.size * PAUSE_MS_PER_LISTENER, MAX_PAUSE_MS);
    const pauseEnd = room.answeredAt + pauseMs;
    const answerWhenAllWait = () => {
      // Whoever has not asked again yet would hear of it a round later.
      const doAllWait = [...room.listeners.values()].every(isWaiting);
      if (!doAllWait && performance.now() < pauseEnd + pauseMs) {
        setTimeout(answerWhenAllWait, LATE_CHECK_INTERVAL_MS).unref();
      } else {
        this.answerRoom(room);
      }
    };
    setTimeout(answerWhenAllWait, pauseEnd - performance.now()).unref();
  }

  private answerRoom(room: LiveRoom): void {
    room.isGathering = false;
    for (const { devices } of room.listeners.values()) devices.forEach(answerAll);
    // Only now the answers leave, which takes longest.
    process.nextTick(() => {
      room.answeredAt = performance.now();
    });
  }

  /** Clients pass over numbers that they have seen, perhaps before the service was started anew. */
  private firstSequence(): number {
    this.lastFirstSequence = Math.max(this.lastFirstSequence + 1, Date.now());
    return this.lastFirstSequence;
  }

  private keep(room: LiveRoom, item: KeptItem): void {
    room.items.push(item);
    this.count(room, lengthOf(item));
    while (room.items.length > MAX_KEPT_ITEMS || room.length > MAX_ROOM_LENGTH) {
      this.removeOldest(room, 1);
    }
    if (this.length <= this.maxLength) return;

    // The fullest gives way, so that nobody can empty the rooms of others.
    const fullest = maxBy([...this.rooms.values()], ({ length }) => length)!;
    this.removeOldest(fullest, Math.ceil(fullest.items.length / 2));
  }

  private removeOldest(room: LiveRoom, count: number): void {
    this.removeItems(room, 0, count);
  }

  private removeItems(room: LiveRoom, index: number, count: number): void {
    for (const item of room.items.splice(index, count)) this.count(room, -lengthOf(item));
  }

  private count(room: LiveRoom, length: number): void {
    room.length += length;
    this.length += length;
    if (this.lastPage?.room === room) this.lastPage = undefined;
  }

  /** All of an answer behind the listener's key. */
  private writePage(room: LiveRoom, start: number): Buffer {
    // From the end: hardly anybody asks for more than the last few.
    const index = room.items.findLastIndex(({ sequence }) => sequence < start) + 1;
    // Whoever asks for what is not there any more gets the same as those who ask for the oldest.
    const first = room.items[index]?.sequence ?? room.nextSequence;
    if (this.lastPage?.room !== room || this.lastPage.start !== first) {
      const page: Omit<PollAnswer, "Key" | "RspMsgList"> & AnswerStatus = {
        ErrorCode: ErrorCode.OK,
        NextSeq: room.nextSequence,
      };
      const items = room.items.slice(index);
      const list =
        items.length > 0 ? `,"RspMsgList":[${items.map(({ text }) => text).join()}]` : "";
      const bytes = Buffer.from(`${JSON.stringify(page).slice(1, -1)}${list}}`);
      this.lastPage = { room, start: first, bytes };
    }
    return this.lastPage.bytes;
  }
}

function isWaiting({ devices }: Listener): boolean {
  for (const { answers } of devices.values()) if (answers.size === 0) return false;
  return true;
}

function answerAll({ answers }: Device): void {
  // Whoever is answered may ask again at once.
  for (const answer of [...answers]) answer();
}

function lengthOf({ text }: KeptItem): number {
  return text.length + ITEM_LENGTH;
}

/** Empty for what is no message. */
function identityOf(item: NewItem): string {
  if (item.Event !== PolledEvent.MESSAGE) return "";
  return `${item.MsgRandom} ${item.MsgClientTime} ${item.From_Account}`;
}
