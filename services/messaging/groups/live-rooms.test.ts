/*
 * Checks how live rooms hold requests, gather messages into one round of answers and drop what
 * exceeds their limits. Devices enter a group for a key and poll with it from a sequence number,
 * while `add` supplies what the next round tells. Answers reach a callback in two parts, which the
 * tests join into one JSON body.
 */
import { PolledEvent, type PollAnswer } from "#messaging/protocol";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { LiveRooms, type NewItem } from "./live-rooms.ts";

const ANNA = { userId: "anna", instanceId: 1 };
const BEN = { userId: "ben", instanceId: 2 };
const LONG = "x".repeat(130_000);

let rooms: LiveRooms;
beforeEach(() => {
  rooms = new LiveRooms();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Sender and client time are the same for all, so MsgRandom alone tells messages apart. A number
 * used twice in a room would count as sent again, and nothing would be added.
 */
function message(MsgRandom: number, CloudCustomData = ""): NewItem {
  const Event = PolledEvent.MESSAGE;
  return { Event, From_Account: "ben", MsgRandom, MsgClientTime: 1, CloudCustomData } as NewItem;
}

/**
 * A room that is empty or not there gives "[]", thus 2.
 */
function lengthOf(groupId: string): number {
  return JSON.stringify(rooms.itemsBefore(groupId, Infinity, Infinity)).length;
}

it("answers whoever asks for what is gone with the oldest that is kept", async () => {
  const { key } = rooms.enter("concert", ANNA);
  const first = rooms.add("concert", message(0, LONG));
  // Each message counts as about 130,300, so eight fit into a room's 1,048,576. In the end only
  // first + 292 to first + 299 are left, and all three starts below lie before them.
  for (let number = 1; number < 300; number++) rooms.add("concert", message(number, LONG));
  expect(lengthOf("concert")).toBeLessThan(1024 * 1024);

  const pages: string[] = [];
  for (const start of [0, first, first + 5]) {
    rooms.poll(key, start, ANNA, (start, end) => pages.push(start + end));
  }
  await vi.waitFor(() => expect(pages).toHaveLength(3));
  const { RspMsgList: items = [], NextSeq } = JSON.parse(pages[0]) as PollAnswer;
  expect(items.at(-1)?.MsgSeq).toBe(first + 299);
  expect(NextSeq).toBe(first + 300);
  expect(new Set(pages).size).toBe(1);
});

it("answers whoever asks while messages are gathered once, with all of them", async () => {
  const { key } = rooms.enter("concert", ANNA);
  const pages: string[] = [];
  const poll = (start: number) =>
    rooms.poll(key, start, ANNA, (start, end) => pages.push(start + end));
  const first = rooms.add("concert", message(1));
  // Held although its message is there already, because that message has set the room gathering.
  poll(first);
  rooms.add("concert", message(2));
  expect(pages).toEqual([]);
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  expect(JSON.parse(pages[0])).toMatchObject({
    RspMsgList: [{ MsgRandom: 1 }, { MsgRandom: 2 }],
    NextSeq: first + 2,
  });

  // The round is over and first + 2 lies above this start, so the callback runs before `poll`
  // returns.
  poll(first + 1);
  expect(pages).toHaveLength(2);
});

it("holds all requests until there is something to tell, also when a device asks twice", async () => {
  const answered: number[] = [];
  // On its second visit device 1 gets the same key again, and then has two requests held.
  for (const instanceId of [1, 2, 1]) {
    const device = { ...ANNA, instanceId };
    const { key } = rooms.enter("concert", device);
    rooms.poll(key, rooms.nextSequenceOf("concert"), device, () => answered.push(instanceId));
  }
  expect(answered).toEqual([]);
  rooms.add("concert", message(1));
  await vi.waitFor(() => expect(answered).toHaveLength(3));
  expect(answered.toSorted((one, other) => one - other)).toEqual([1, 1, 2]);
});

it("tells many listeners at once what breaks a silence, and what follows after a pause", async () => {
  vi.useFakeTimers();
  const heard: number[] = [];
  for (let number = 0; number < 1000; number++) {
    const listener = { userId: `listener-${number}`, instanceId: 1 };
    const { key } = rooms.enter("concert", listener);
    const poll = (from: number) =>
      rooms.poll(key, from, listener, (start, end) => {
        const { RspMsgList: items = [], NextSeq } = JSON.parse(start + end) as PollAnswer;
        heard.push(items.length);
        queueMicrotask(() => poll(NextSeq));
      });
    poll(rooms.nextSequenceOf("concert"));
  }

  // Gets past the first pause, which counts from 0, but stays short of the 10,000 ms after which
  // held requests are answered empty.
  await vi.advanceTimersByTimeAsync(1000);
  rooms.add("concert", message(1));
  await vi.advanceTimersByTimeAsync(1);
  expect(heard).toEqual(Array(1000).fill(1));
  rooms.add("concert", message(2));
  await vi.advanceTimersByTimeAsync(10);
  // The pause is 1000 × 0.015 = 15 ms. After 10 ms this message still joins the one before, and by
  // 20 ms both have gone out in one answer.
  rooms.add("concert", message(3));
  expect(heard).toHaveLength(1000);
  await vi.advanceTimersByTimeAsync(10);
  expect(heard.slice(1000)).toEqual(Array(1000).fill(2));
});

it("keeps nothing where nobody listens, and numbers what is said there all the same", () => {
  const numbers = [rooms.add("concert", message(1)), rooms.add("concert", message(2))];
  rooms.enter("concert", ANNA);
  expect(lengthOf("concert")).toBe(2);
  numbers.push(rooms.add("concert", message(3)));
  expect(numbers).toEqual([...new Set(numbers)].sort((one, other) => one - other));

  // With the last listener the room goes, and its items too.
  rooms.leave("concert", ANNA);
  rooms.enter("concert", ANNA);
  expect(lengthOf("concert")).toBe(2);
});

it("keeps the small rooms when somebody fills many", () => {
  const maxLength = 3 * 1024 * 1024;
  rooms = new LiveRooms(maxLength);
  rooms.enter("choir", ANNA);
  rooms.add("choir", message(1));
  const names = Array.from({ length: 6 }, (_, number) => `room-${number}`);
  for (const name of names) {
    rooms.enter(name, BEN);
    // Three full rooms take about 3.13 million of 3,145,728. The fourth goes over, and the fullest
    // room loses 4 of its 8 items, which is never the choir with its one short message.
    for (let number = 0; number < 8; number++) rooms.add(name, message(number, LONG));
  }
  const total = names.reduce((sum, name) => sum + lengthOf(name), 0);
  expect(total).toBeLessThan(maxLength);
  expect(rooms.itemsBefore("choir", Infinity, 1)).toMatchObject([{ MsgRandom: 1 }]);
});
