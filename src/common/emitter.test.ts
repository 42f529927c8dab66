/*
 * Registers real listeners on an emitter and reads the outcome from an array they fill, so order
 * and count show in one comparison.
 */
import { expect, test, vi } from "vitest";

import { Emitter } from "./emitter.ts";

interface Events {
  news: [text: string];
}

test("listeners hear in order, each once and on its own context, whatever the others do", () => {
  const emitter = new Emitter<Events>();
  const heard: string[] = [];
  function hear(this: { name: string }, text: string): void {
    heard.push(`${this.name}: ${text}`);
  }
  const [anna, ben] = [{ name: "Anna" }, { name: "Ben" }];
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});

  emitter.on("news", hear, anna);
  // The same handler and context again: no second entry, so Anna is heard once per event.
  emitter.on("news", hear, anna);
  emitter.once("news", () => {
    throw new Error("broken listener");
  });
  emitter.on("news", hear, ben);
  emitter.emit("news", "hello");
  expect(heard).toEqual(["Anna: hello", "Ben: hello"]);
  expect(warn).toHaveBeenCalledOnce();

  emitter.off("news", hear, anna);
  // The throwing listener left before its only call, so the count of warnings stays at one.
  emitter.emit("news", "bye");
  expect(heard.slice(2)).toEqual(["Ben: bye"]);
  expect(warn).toHaveBeenCalledOnce();

  emitter.on("news", hear, anna).off("news", hear);
  expect(emitter.hasListeners("news")).toBe(false);
  warn.mockRestore();
});

test("what listeners add or remove counts from the next event on", () => {
  const emitter = new Emitter<Events>();
  const heard: string[] = [];
  const late = () => heard.push("late");
  emitter.on("news", () => {
    emitter.on("news", late);
    // `gone` is declared further down, but this body runs only at the first emit, when it has its
    // value.
    emitter.off("news", gone);
  });
  const gone = () => heard.push("gone");
  emitter.on("news", gone);

  emitter.emit("news", "first");
  // This emit still walks the list it began with: `gone` is called though just removed, `late` is
  // not yet.
  expect(heard).toEqual(["gone"]);
  emitter.emit("news", "second");
  expect(heard).toEqual(["gone", "late"]);
});
