/*
 * Registers listeners on a fresh emitter in each test, emits, and compares what was heard, in
 * order. The cases cover repeated registration, filters with a context, and listeners that outlast
 * a general removal.
 */
import { expect, test } from "vitest";

import { EventEmitter } from "./event-emitter.ts";

test("a listener is called as often as it is registered", () => {
  const emitter = new EventEmitter();
  const heard: unknown[] = [];
  const hear = (news: unknown) => heard.push(news);
  emitter.on("news", hear).on("news", hear);
  emitter.emit("news", 1);
  expect(heard).toEqual([1, 1]);

  // Without a handler `off` removes nothing; the second call takes away both registrations of
  // `hear`.
  emitter.off("news").off("news", hear);
  expect(emitter.hasListeners("news")).toBe(false);
});

test("a listener with a filter hears what passes it, and goes alone with its own context", () => {
  const emitter = new EventEmitter();
  const heard: string[] = [];
  function hear(this: { name: string }, news: number): void {
    heard.push(`${this.name}: ${news}`);
  }
  const [anna, ben] = [{ name: "Anna" }, { name: "Ben" }];
  emitter.on("news", hear, anna, (news: number) => news > 1);
  emitter.on("news", hear, anna);
  emitter.on("news", hear, ben);
  emitter.emit("news", 1);
  emitter.emit("news", 2);
  // The filter holds back only the first registration at 1; at 2 all three answer in the order
  // they were registered.
  expect(heard).toEqual(["Anna: 1", "Ben: 1", "Anna: 2", "Anna: 2", "Ben: 2"]);

  heard.length = 0;
  // `off` looks for a filtered entry with this handler and context first and removes just that
  // one, so Anna's plain registration still hears 3.
  emitter.off("news", hear, anna);
  emitter.emit("news", 3);
  expect(heard).toEqual(["Anna: 3", "Ben: 3"]);
});

test("lasting listeners stay when the others are removed", () => {
  const emitter = new EventEmitter();
  const heard: string[] = [];
  emitter.on("news", () => heard.push("client"));
  emitter.onForGood("news", () => heard.push("application"));
  emitter.removePassingListeners();
  emitter.emit("news");
  expect(heard).toEqual(["application"]);
});
