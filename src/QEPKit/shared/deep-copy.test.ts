import { expect, test } from "vitest";

import { deepCopy } from "./deep-copy.ts";

test("a copy shares no record with its source, but the members of its lists", () => {
  const member = { userID: "lin" };
  const source = { profile: { nick: "Lin" }, list: [member], map: new Map([["lin", member]]) };

  const copy = deepCopy(source);

  expect(copy).toEqual(source);
  expect(copy.profile).not.toBe(source.profile);
  expect(copy.list).not.toBe(source.list);
  expect(copy.list[0]).toBe(member);
  expect(copy.map).not.toBe(source.map);
});

test("a record that refers back to one around it can be copied", () => {
  const source: { name: string; child: { parent?: object } } = { name: "a", child: {} };
  source.child.parent = source;

  expect(deepCopy(source).child.parent).toBe(source);
});
