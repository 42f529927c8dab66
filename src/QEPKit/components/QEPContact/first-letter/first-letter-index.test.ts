/*
 * Checks how names get a first letter and how lists are sorted and grouped by it. The expected
 * letters pin down each branch of getFirstLetter: accents dropped, Chinese characters looked up,
 * "0" for digits, "ZZ" for the rest and an empty string for no name.
 */
import { expect, test } from "vitest";
import {
  getChineseInitial,
  getFirstLetter,
  groupByFirstLetter,
  sortAndGroup,
} from "./first-letter-index.ts";

const nameOf = (person: { name?: string }): string | undefined => person.name;
const people = (...names: string[]): { name: string }[] => names.map((name) => ({ name }));

test.each([
  ["alice", "A"],
  ["Éric", "E"],
  ["一", "Y"],
  ["丂", "Y"],
  ["龥", "Y"],
  // A surname reading comes before the usual one, and that before a rare one.
  ["单田芳", "S"],
  ["曾", "Z"],
  ["会", "H"],
  ["龟", "G"],
  ["9lives", "0"],
  ["😀", "ZZ"],
  ["ßeta", "ZZ"],
  ["龦", "ZZ"],
  ["", ""],
  [undefined, ""],
])("the name %s has the first letter %s", (name, letter) => {
  expect(getFirstLetter(name)).toBe(letter);
});

test("a character that is not Chinese is its own initial", () => {
  expect([getChineseInitial("上"), getChineseInitial("a"), getChineseInitial("あ")]).toEqual([
    "S",
    "a",
    "あ",
  ]);
});

test("names are sorted by letter, Latin before Chinese, and what has no letter stands last", () => {
  // The names cover all three tiers: letters, then digits and other signs, then the empty name.
  const list = people("", "9lives", "三毛", "七月", "Šárka", "Sam", "Bob", "★", "alice");
  const before = [...list];
  const { sortedList, groupedList } = sortAndGroup(list, nameOf);

  expect(sortedList.map(nameOf)).toEqual([
    "alice",
    "Bob",
    "七月",
    "Sam",
    "Šárka",
    "三毛",
    "9lives",
    "★",
    "",
  ]);
  // Inside "#" the names are compared directly, without the tiers, so the empty one comes first
  // and "9lives" last, the reverse of sortedList.
  expect(
    Object.entries(groupedList).map(([letter, group]) => [letter, ...group.map(nameOf)]),
  ).toEqual([
    ["A", "alice"],
    ["B", "Bob"],
    ["Q", "七月"],
    ["S", "Sam", "Šárka", "三毛"],
    ["#", "", "★", "9lives"],
  ]);
  // The caller's list must keep its order, since it may still be in use elsewhere.
  expect(list).toEqual(before);
});

test("grouping can be turned off", () => {
  expect(sortAndGroup(people("b", "a"), nameOf, false)).toEqual({
    sortedList: people("a", "b"),
    groupedList: {},
  });
  expect(groupByFirstLetter([], nameOf)).toEqual({});
});
