/*
 * Checks the shared helpers through the one `utils` object: emptiness, deep copies, JSON text,
 * merging and the larger set of members. `offerAllUtilities` fills that same object, so what it
 * adds is still there for later tests, and a second call brings the environment flags up to date.
 */
import { expect, test, vi } from "vitest";

import { offerAllUtilities } from "./all-utilities.ts";
import { utils } from "./index.ts";

const { deepMerge, deepCopyWithMethods, isEmpty, safeStringify } = utils;

test("tells what is empty", () => {
  const empty = [null, undefined, 0, "", [], {}, new Map(), new Set(), new Error(), () => 1];
  // The two functions differ in their number of parameters: `() => 1` has none and counts as
  // empty, `(a) => a` has one and doesn't. A key that holds undefined is enough to make an object
  // full.
  const full = [false, 1, " ", [0], { a: undefined }, new Map([[1, 1]]), (a: number) => a];
  expect(empty.filter((value) => !isEmpty(value))).toEqual([]);
  expect(full.filter(isEmpty)).toEqual([]);
});

test("a copy keeps classes, accessors and what is shared or cyclic", () => {
  class Person {
    friend?: Person;
    born = new Date(5);
    tags = new Map([["a", { b: 1 }]]);
    constructor(public name: string) {}
    greet() {
      return `I am ${this.name}`;
    }
  }
  const ann = new Person("Ann");
  ann.friend = ann;
  // A property defined this way isn't enumerable, so a copy made from `Object.keys` would lose it.
  // The copy must also take over the getter and not its value, or `twice` would stay "AnnAnn"
  // after the renaming.
  Object.defineProperty(ann, "twice", {
    get(this: Person) {
      return this.name.repeat(2);
    },
  });
  const copy = deepCopyWithMethods(ann) as Person & { twice: string };
  copy.name = "Bob";

  expect(copy.greet()).toBe("I am Bob");
  expect(copy.twice).toBe("BobBob");
  expect(copy.friend).toBe(copy);
  expect(copy.tags.get("a")).toEqual({ b: 1 });
  expect(copy.tags.get("a")).not.toBe(ann.tags.get("a"));
  expect(copy.born).toEqual(ann.born);
});

test("JSON text is made of anything", () => {
  const child = { n: 1n };
  // `child` stands here twice without any cycle, and its second place still becomes "[Circular]".
  // Plain `JSON.stringify` would throw on the bigint, drop `a` and turn NaN into null.
  const value = { a: undefined, b: NaN, first: child, again: child, map: new Map([["k", 1]]) };
  expect(JSON.parse(safeStringify(value))).toEqual({
    a: "undefined",
    b: "NaN",
    first: { n: "1n" },
    again: "[Circular]",
    map: { dataType: "Map", value: [["k", 1]] },
  });
});

test("an application's plug-ins get all utilities and flags if it asks for them", () => {
  offerAllUtilities();
  const offered = utils as Record<string, unknown> & typeof utils;
  expect(offered).toMatchObject({ IN_MINI_APP: false, IN_NODE: false, IS_SAFARI: false });
  expect(Object.keys(offered).length).toBeGreaterThanOrEqual(55);
  expect(offered).toMatchObject({ IN_NATIVE_COMPONENT_APP: false, IN_NATIVE_SHELL_APP: false });
  vi.stubGlobal("navigator", { product: "ReactNative" });
  vi.stubGlobal("androidBridge", {});
  offerAllUtilities();
  expect(offered).toMatchObject({ IN_NATIVE_COMPONENT_APP: true, IN_NATIVE_SHELL_APP: true });
  vi.unstubAllGlobals();

  const encode = offered.base16EncodeBinaryString as (text: string) => string;
  // The character codes are 1 and 65, in hexadecimal 1 and 41. Each takes two digits, hence
  // "0141".
  expect([encode(""), encode("\u0001A")]).toEqual(["", "0141"]);
});

test("a merge counts what changed, keeps known values and never touches what all objects inherit", () => {
  const target = { nick: "Ann", level: 1, more: { a: 1 } };
  // `JSON.parse` makes "__proto__" an ordinary own key, whereas an object literal would set the
  // prototype with it.
  const source = JSON.parse('{"nick":"","level":3,"more":{"a":2,"b":1},"__proto__":{"evil":1}}');
  // The three changes are `level` from 1 to 3, `a` from 1 to 2 and the new `b`. The empty `nick`
  // is in the list of ignored values, so "Ann" stays.
  expect(deepMerge(target, source, [], [null, "", 0])).toBe(3);
  expect(target).toEqual({ nick: "Ann", level: 3, more: { a: 2, b: 1 } });
  expect(({} as { evil?: number }).evil).toBeUndefined();
});
