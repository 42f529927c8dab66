/*
 * Checks choosing one person, several or all, with plain records whose `userID` alone decides who
 * is who.
 */
import { expect, test } from "vitest";

import { areAllChosen, isChosen, toggleAll, toggleCandidate } from "./people-choice.ts";

const lin = { userID: "lin" };
const zoe = { userID: "zoe" };
const chen = { userID: "chen", isDisabled: true };

test("a person stays chosen when a search brings a new record of them", () => {
  const foundAgain = { userID: "lin", nick: "Lin" };

  expect(isChosen([lin], foundAgain)).toBe(true);
  // The record found again is another object with one more field, yet it takes out the old `lin`.
  expect(toggleCandidate([lin, zoe], foundAgain, false)).toEqual([zoe]);
});

test("one at a time, several, and never who is already there", () => {
  expect(toggleCandidate([lin], zoe, true)).toEqual([zoe]);
  expect(toggleCandidate([lin], lin, true)).toEqual([]);
  expect(toggleCandidate([lin], zoe, false)).toEqual([lin, zoe]);
  // `chen` is disabled, so the choice comes back as it was.
  expect(toggleCandidate([lin], chen, false)).toEqual([lin]);
});

test("choosing all takes whoever can be chosen, and gives them back", () => {
  const list = [lin, chen, zoe];
  const all = toggleAll([], list);

  expect(all).toEqual([lin, zoe]);
  // `chen` does not count here either, or a list with a disabled person could never be all chosen
  // and the next toggle would not clear it.
  expect(areAllChosen(all, list)).toBe(true);
  expect(toggleAll(all, list)).toEqual([]);
});

test("choosing all among search results keeps those who were chosen before", () => {
  expect(toggleAll([lin], [zoe])).toEqual([lin, zoe]);
  // Only `zoe` is in the list and she is chosen, so she alone goes.
  expect(toggleAll([lin, zoe], [zoe])).toEqual([lin]);
});
